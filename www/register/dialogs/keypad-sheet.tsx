/*
 * Shows the Keypad in a dialog of its own; finishing on the keypad and closing the dialog both run
 * the same onClose.
 */
import { useTranslation } from 'react-i18next'
import { Dialog } from '../../ui/dialog'
import { Keypad } from '../cart-panel/keypad'
import type { DialogLife } from './dialogs'

/** Where the cart has no room for it. */
export default function KeypadSheet({ onClose }: DialogLife) {
  const { t } = useTranslation()
  return (
    <Dialog title={t('pos.numpad_open')} onClose={onClose} closeLabel={t('common.close')}>
      <Keypad onDone={onClose} />
    </Dialog>
  )
}
