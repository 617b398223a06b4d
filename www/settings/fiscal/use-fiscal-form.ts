/*
 * Holds the state and the actions of the fiscal settings form, for the Italian printer and the
 * Belgian module alike. Loading copies the stored settings into the drafts `it` and `be`; edits
 * patch a draft, and a save sends the half of the current country. Claiming, saving, testing,
 * exporting and importing run through during(), which sets `busy`, clears the last outcome and
 * turns a thrown error into a new one. Raising `loads` runs both loading effects again. A test
 * saves first, so that it meets the settings on the screen.
 */
import { messageOf } from '@zoltpos/pos-core/message-of'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { setCountry as setShopCountry } from '../../format/locale'
import { api } from '../../shell/api'
import { isTextKey } from '../../shell/i18n/translator'
import { fdmLanguage } from '../../state/fiscal-device'
import type { Outcome } from '../../ui/notice'
import {
  BELGIAN,
  type Belgian,
  type BelgianSettings,
  belgianFrom,
  belgianInput,
  fdmReachedOutcome,
  fdmTestFailureText,
  ITALIAN,
  type Italian,
  italianFrom,
  italianInput,
  rtTestOutcome,
} from './fiscal-form'

export type Country = 'IT' | 'BE'

export interface FiscalFormProps {
  /** Without one the form shows the shop's, and lets it be changed. */
  country?: Country
  /** The back office decides; only tests and the export are left. */
  locked?: boolean
  /** Also tells the module the language of the interface. */
  wizard?: boolean
}

export interface ProfileChoice {
  id: string
  label?: string | null
  pos_serial?: string | null
  terminal_id?: string | null
}

/**
 * Secrets are not filled in from the stored settings: they hold what was typed since the last
 * send.
 */
const NO_SECRETS = { password: '', sharedSecret: '' }
const NO_PROFILE = { id: '', label: '', choices: [] as ProfileChoice[] }

export type FiscalForm = ReturnType<typeof useFiscalForm>

export function useFiscalForm({ country: given, locked = false, wizard }: FiscalFormProps) {
  const { t, i18n } = useTranslation()
  const [country, setCountry] = useState<Country>(given ?? 'IT')
  const [it, setIt] = useState<Italian>(ITALIAN)
  const [be, setBe] = useState<Belgian>(BELGIAN)
  /** The module's settings as they are stored. */
  const [stored, setStored] = useState<BelgianSettings | null>(null)
  const [secrets, setSecrets] = useState(NO_SECRETS)
  // Covers the two drafts; typed secrets don't set it and are looked at separately in
  // saveIfChanged.
  const [changed, setChanged] = useState(false)
  const [busy, setBusy] = useState<'load' | 'save' | 'test' | 'certs' | null>('load')
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  const [profile, setProfile] = useState(NO_PROFILE)
  const [choice, setChoice] = useState('')
  const [loads, setLoads] = useState(0)
  // Limits the automatic claim to one try for as long as the form is mounted. Without it a claim
  // that ends in a reload, such as one answered with profile_taken, would start the next one by
  // itself.
  const hasAutoClaimed = useRef(false)
  const reload = () => setLoads((count) => count + 1)
  const fail = (text: string) => setOutcome({ ok: false, text })

  // An unknown country or a failed request leaves the country as it is, which is IT at the start.
  useEffect(() => {
    if (given) setCountry(given)
    else
      api.fiscalProfileGet().then((found) => isCountry(found?.country) && setCountry(found.country), ignore)
  }, [given])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload is a reason of its own.
  useEffect(() => void load().catch(ignore), [given, loads])
  // A half that is missing in the answer leaves its draft alone; one that is there replaces
  // unsaved edits. At the end only 'load' is cleared, so a reload doesn't end the 'save' during
  // which it runs. If the request fails, that step isn't reached.
  async function load() {
    const told = await api.invoke('fdm:config:get')
    if (told?.it) setIt(italianFrom(told.it))
    if (told?.be) {
      setBe(belgianFrom(told.be))
      setStored(told.be)
    }
    // Until then a save would switch the device off.
    setBusy((now) => (now === 'load' ? null : now))
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload is a reason of its own.
  useEffect(() => {
    if (country === 'BE') void loadProfile().catch(ignore)
  }, [country, loads])
  async function loadProfile() {
    const told = await api.invoke('fdm:profile:get')
    if (!told) return
    const choices = (told.cloud?.choices ?? []) as ProfileChoice[]
    setProfile({ id: told.profileId ?? '', label: told.profileLabel ?? '', choices })
    // Another till may have taken the one that was chosen.
    setChoice((before) => (choices.find(({ id }) => id === before) ?? choices[0])?.id ?? '')
    // With two or more choices somebody has to pick. One choice is claimed by its id; with none,
    // null goes out and the back office chooses.
    if (told.profileId || !told.cloud || locked || hasAutoClaimed.current || choices.length > 1) return
    hasAutoClaimed.current = true
    await claim(choices[0]?.id ?? null)
  }

  /** Without an id the back office chooses. */
  async function claim(profileId: string | null) {
    await during('save', async () => {
      const answer = profileId
        ? await api.invoke('fdm:profile:claim', profileId)
        : await api.invoke('fdm:profile:claim')
      if (answer?.status === 'assigned') {
        setChanged(false)
        setOutcome({ ok: true, text: t('fiscaldev.profile_applied', { label: answer.profile.label ?? '' }) })
        return reload()
      }
      if (answer?.status === 'choose') return reload()
      // Falls back step by step: a reason that isn't empty, then the status, then '' when there
      // was no answer at all.
      const reason = (answer && 'reason' in answer && answer.reason) || answer?.status || ''
      if (reason === 'pos_serial_conflict') return fail(t('fiscaldev.profile_err_conflict'))
      if (reason !== 'profile_taken') return fail(t('fiscaldev.profile_err_generic', { reason }))
      fail(t('fiscaldev.profile_err_taken'))
      reload()
    })
  }

  // Errors end here, so a caller can't catch them; save() therefore reads its result from a
  // variable that `act` sets.
  async function during(action: NonNullable<typeof busy>, act: () => Promise<void>) {
    setBusy(action)
    setOutcome(null)
    try {
      await act()
    } catch (error) {
      fail(messageOf(error))
    }
    setBusy(null)
  }

  /** Sends the half that is shown. Answers whether all of it was taken. */
  async function save(): Promise<boolean> {
    // A locked form has nothing to send and counts as saved, so test() can go on. Otherwise this
    // stays false until send() answers, also when it throws.
    let taken = locked
    const store = async () => {
      taken = await send()
    }
    if (!locked) await during('save', store)
    return taken
  }
  async function send() {
    // Without the wizard this is not an object, and spreading it below adds nothing.
    const language = wizard && { language: fdmLanguage(i18n.resolvedLanguage) }
    const answer = await api.invoke(
      'fdm:config:set',
      country === 'IT' ? { it: italianInput(it) } : { be: { ...belgianInput(be, secrets), ...language } },
    )
    // Not reached when the call throws: the edits then still count as changed and the typed
    // secrets are kept for another try.
    setChanged(false)
    setSecrets(NO_SECRETS)
    // While an event waits the module's settings refuse every training mode, also the one that they have.
    const refused = (answer?.refused ?? []).filter(
      (field) => field !== 'training' || be.training !== stored?.training,
    )
    // Fetches what is stored after the save. If only this fails, the save still counts, hence the
    // ignored error.
    if (country === 'BE') await load().catch(ignore)
    if (refused.length === 0) {
      setOutcome({ ok: true, text: t('printer.rt_saved') })
      return true
    }
    fail(t(refused.includes('sceEnabled') ? 'fiscaldev.be_locked_refused' : 'fiscaldev.be_training_pending'))
    return false
  }

  async function test() {
    // After a refused or failed save the test is left out, because a second during() would wipe
    // the message that explains it.
    if (await save()) await during('test', country === 'IT' ? testPrinter : testModule)
  }
  async function testPrinter() {
    setOutcome(rtTestOutcome(t, await api.invoke('rt:test')))
  }
  async function testModule() {
    const answer = await api.invoke('fdm:test')
    if (answer && 'initialized' in answer) return setOutcome(fdmReachedOutcome(t, answer))
    const failure = answer ?? {}
    // A detail is added only beside a reason other than 'refused'; an empty one counts as none.
    const detail =
      'detail' in failure && 'reason' in failure && failure.reason !== 'refused' && failure.detail
    setOutcome({
      ok: false,
      text: fdmTestFailureText(t, failure),
      ...(detail && { detail: t('fiscaldev.be_test_err_detail', { detail }) }),
    })
  }

  const exportData = () =>
    during('test', async () => {
      const answer = await api.invoke('fdm:export')
      if (answer?.ok) setOutcome({ ok: true, text: t('fiscaldev.be_export_done', { dir: answer.dir }) })
      else fail(answer?.message || t('common.error'))
    })

  /** The files of the module's maker, as they were chosen. */
  const importCertificates = (files: File[]) =>
    during('certs', async () => {
      // One unreadable file stops the whole import before anything is sent.
      const texts = await Promise.all(files.map((file) => file.text())).catch(() => null)
      if (!texts) return fail(t('fiscaldev.certs_err_read'))
      const answer = await api.invoke('fdm:certs:import', texts)
      if (answer?.ok) {
        const { certs } = answer
        // Patches the certificates alone instead of reloading, which would overwrite unsaved edits
        // in the draft.
        setStored((before) => before && { ...before, certs })
        return setOutcome({ ok: true, text: t('fiscaldev.certs_imported') })
      }
      const key = `fiscaldev.certs_err_${answer?.error ?? 'bad_cert'}`
      fail(t(isTextKey(key) ? key : 'fiscaldev.certs_err_bad_cert'))
    })

  // Takes effect at once, without save(): first the form and the locale, then the shop's profile,
  // with EUR for both countries.
  async function switchCountry(next: Country) {
    if (next === country) return
    setCountry(next)
    setShopCountry(next)
    setOutcome(null)
    await api.fiscalProfileUpdate({ country: next, currency: 'EUR' }).catch((error) => fail(messageOf(error)))
  }

  return {
    country,
    it,
    be,
    stored,
    secrets,
    busy,
    outcome,
    profile,
    choice,
    locked,
    // Builds on the `it` of the last render, so fields that change together belong in one patch; a
    // second call in the same event would drop the first.
    changeIt(patch: Partial<Italian>) {
      setIt({ ...it, ...patch })
      setChanged(true)
    },
    changeBe(patch: Partial<Belgian>) {
      // A till that has signed stays with the module.
      if (patch.sceEnabled === false && stored?.locked) return
      setBe({ ...be, ...patch })
      setChanged(true)
    },
    changeSecrets: (patch: Partial<typeof secrets>) => setSecrets({ ...secrets, ...patch }),
    setChoice,
    claim,
    save,
    // Nothing to save answers true, the same as a save that was taken.
    saveIfChanged: async () => (changed || secrets.password || secrets.sharedSecret ? save() : true),
    test,
    exportData,
    importCertificates,
    switchCountry,
  }
}

const isCountry = (value: unknown): value is Country => value === 'IT' || value === 'BE'
const ignore = () => {}
