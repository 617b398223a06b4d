/*
 * Ties the till to a profile, in one of three views. A till that has a profile only shows its
 * label; one without gets either a single button, when there is nothing to choose from, or a list
 * with a button to claim the chosen entry. Claiming runs through the form, whose busy state
 * disables the buttons meanwhile.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui/button'
import { TouchSelect } from '../../ui/touch-select'
import { Hint, SettingsSection } from '../section'
import type { FiscalForm, ProfileChoice } from './use-fiscal-form'

/**
 * Leaves out empty parts together with their separator: label "Bar", no serial and terminal "T2"
 * give "Bar · T2".
 */
const choiceLabel = ({ label, pos_serial, terminal_id }: ProfileChoice) =>
  [label, pos_serial, terminal_id].filter(Boolean).join(' · ')

/** Which of the identities that the back office has prepared this till takes. */
export function BelgianProfile({ form }: { form: FiscalForm }) {
  const { t } = useTranslation()
  const { profile, choice, busy, claim } = form
  if (profile.id) {
    return (
      <SettingsSection label={t('fiscaldev.profile_title')}>
        <Hint>{t('fiscaldev.profile_managed', { label: profile.label })}</Hint>
      </SettingsSection>
    )
  }
  // With no profiles on offer the claim is made with null instead of an id.
  if (profile.choices.length === 0) {
    return (
      <SettingsSection label={t('fiscaldev.profile_title')}>
        <Hint>{t('fiscaldev.profile_auto_hint')}</Hint>
        <Button
          variant="outline"
          size="lg"
          className="self-start"
          disabled={busy !== null}
          onClick={() => void claim(null)}
        >
          {t('fiscaldev.profile_auto')}
        </Button>
      </SettingsSection>
    )
  }
  // The selection lives in the form, not here. While it is empty the button stays disabled, so
  // this view does not send an empty id.
  return (
    <SettingsSection label={t('fiscaldev.profile_title')}>
      <Hint>{t('fiscaldev.profile_choose_hint')}</Hint>
      <div className="flex gap-3">
        <TouchSelect
          aria-label={t('fiscaldev.profile_pick')}
          value={choice}
          onChange={({ target }) => form.setChoice(target.value)}
        >
          {profile.choices.map((found) => (
            <option key={found.id} value={found.id}>
              {choiceLabel(found)}
            </option>
          ))}
        </TouchSelect>
        <Button
          variant="outline"
          className="h-touch"
          disabled={!choice || busy !== null}
          onClick={() => void claim(choice)}
        >
          {t('fiscaldev.profile_use')}
        </Button>
      </div>
    </SettingsSection>
  )
}
