/*
 * Announces the result of reading a loyalty card, from two independent fields of the display
 * state. The feedback picks the colour and the icon, while the presence of a customer picks the
 * text.
 */
import { CreditCard, UserRound } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../ui/class-names'
import { useShown } from './display-state'

/** Whose loyalty card was read. */
export function CustomerBanner() {
  const { t } = useTranslation()
  const { customer, customer_feedback } = useShown()
  // Either field is enough to show the banner: a customer without feedback gets the plain name and
  // points, and feedback without a customer gets the message about a card that is not linked.
  if (!customer && !customer_feedback) return null
  // Every other feedback, and none at all, takes the success colours.
  const unknown = customer_feedback === 'card_not_found'
  const Icon = unknown ? CreditCard : UserRound
  return (
    <div
      role="status"
      className={mergeClassNames(
        'flex animate-slide-down items-center gap-4 px-8 py-3 text-xl',
        unknown ? 'bg-destructive-soft text-destructive-ink' : 'bg-success-soft text-success-ink',
      )}
    >
      <Icon className="size-7 shrink-0" />
      {customer ? (
        <p>
          <b className="font-semibold">
            {customer_feedback === 'found'
              ? t('customerDisplay.loyalty.welcome_back', { name: customer.name })
              : customer.name}
          </b>
          <span className="block text-base">
            {t('customerDisplay.loyalty.points', { count: customer.loyalty_points ?? 0 })}
          </span>
        </p>
      ) : (
        <p>{t('customerDisplay.loyalty.card_not_linked')}</p>
      )}
    </div>
  )
}
