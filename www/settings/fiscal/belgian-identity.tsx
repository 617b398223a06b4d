/*
 * Shows the company and till data that the Belgian module works with, all of it read-only. Each
 * field names the source of its value and, when the value is missing, shows a text that says why
 * or what is awaited. Whether the till has a profile decides how missing profile data is worded
 * and whether it stands out as a warning.
 */
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../../ui/class-names'
import { Field, TextField } from '../../ui/field'
import { SettingsSection } from '../section'
import type { BelgianSettings } from './fiscal-form'

/** The back office and the till's profile decide all of it. */
export function BelgianIdentity({ be, isManaged }: { be: BelgianSettings; isManaged: boolean }) {
  const { t } = useTranslation()
  const pending = t('fiscaldev.be_pending_sync')
  // Keyed by the issue reported for the VAT number. With an issue the field's value is blanked, so
  // that this text shows instead of a number that cannot be used. Without an entry here the lookup
  // falls back to the pending text.
  const vatIssues: Record<string, string> = {
    invalid: t('fiscaldev.be_vat_invalid', { vat: be.vatEntered }),
    missing: t('fiscaldev.be_vat_missing'),
  }
  // Adds a note to the source when a value for the current day is given: null yields the plain
  // source, "12" adds the be_after_z text with 12 in it.
  const fromCompany = (ofDay: string | null) =>
    t('fiscaldev.be_src_backoffice') + (ofDay ? ` ${t('fiscaldev.be_after_z', { number: ofDay })}` : '')
  // Shared by the fields that a profile fills. With a profile an empty field is merely waiting for
  // the sync; without one it is a warning. The legal name spreads this too but sets `source` after
  // the spread, and the later prop wins.
  const fromProfile = {
    source: t('fiscaldev.be_src_auto'),
    empty: isManaged ? pending : t('fiscaldev.be_no_profile'),
    warns: !isManaged,
  }
  return (
    <SettingsSection label={t('fiscaldev.be_identity')}>
      <div className="grid gap-4 sm:grid-cols-2">
        <ReadOnlyField
          label={t('fiscaldev.be_vat')}
          value={be.vatIssue ? '' : be.vatNo}
          source={fromCompany(be.vatNoOfDay)}
          empty={vatIssues[be.vatIssue] ?? pending}
          warns={Boolean(be.vatIssue)}
        />
        <ReadOnlyField
          label={t('fsc.unit_estab')}
          value={be.estNo}
          source={fromCompany(be.estNoOfDay)}
          empty={t('fiscaldev.be_est_missing')}
          warns
        />
        <ReadOnlyField
          label={t('fiscaldev.be_legal_name')}
          value={be.legalName}
          {...fromProfile}
          source={t('fiscaldev.be_src_backoffice')}
        />
        <ReadOnlyField label={t('fiscaldev.be_pos_id')} value={be.posId} {...fromProfile} />
        <ReadOnlyField label={t('fiscaldev.be_terminal')} value={be.terminalId} {...fromProfile} />
        <ReadOnlyField
          label={t('fsc.device_id')}
          value={be.deviceId || be.defaultDeviceId}
          source={t(be.deviceId ? 'fiscaldev.be_src_device_override' : 'fiscaldev.be_src_mac')}
          empty={pending}
        />
      </div>
    </SettingsSection>
  )
}

interface ReadOnlyFieldProps {
  label: string
  value?: string | null
  /** Where the value comes from. */
  source: string
  /** Stands there instead of a value. */
  empty: string
  /**
   * Has an effect only while there is no value, as it styles the text that stands in for one. A
   * field can therefore set it permanently, as the one for the establishment does.
   */
  warns?: boolean
}

/**
 * Null, undefined and '' all count as missing. Both branches spread `control`, so the label and
 * hint stay tied to whichever element is shown.
 */
const ReadOnlyField = ({ label, value, source, empty, warns }: ReadOnlyFieldProps) => (
  <Field label={label} hint={source}>
    {(control) =>
      value ? (
        <TextField {...control} readOnly value={value} className="bg-muted font-mono" />
      ) : (
        <p
          {...control}
          className={mergeClassNames(
            'flex min-h-touch items-center rounded-lg bg-muted px-3 py-2 text-sm text-muted-foreground',
            warns && 'font-semibold text-warning-ink',
          )}
        >
          {empty}
        </p>
      )
    }
  </Field>
)
