import { Dialog } from '../ui/dialog'
import { NotBuilt } from '../ui/not-built'

export const PosSettingsModal = ({ onClose }: { onClose: () => void }) => (
  <Dialog title="" onClose={onClose}>
    <NotBuilt name="till settings" />
  </Dialog>
)
