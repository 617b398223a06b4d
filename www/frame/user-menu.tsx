/*
 * Draws the avatar button and the popover it opens, with the person's own actions. Settings,
 * network info and logout are handed to the caller's callbacks, while the photo is handled here: a
 * hidden file input supplies the picture, it is cropped, and the photo hook stores it. The new
 * photo then shows in the avatar and changes the wording of the menu entry.
 */
import { Camera, LogOut, type LucideIcon, Network, Settings, Trash2 } from 'lucide-react'
import { type ChangeEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Staff } from '../state/auth'
import { useStaffPhoto } from '../state/staff-photo'
import { mergeClassNames } from '../ui/class-names'
import { ListRow } from '../ui/list-row'
import { Popover } from '../ui/popover'
import { CLOUD_NAMES, type CloudState } from './cloud-state'
import { StaffAvatar } from './staff-avatar'
import { cropStaffPhoto } from './staff-photo-file'

interface UserMenuProps {
  staff: Pick<Staff, 'id' | 'name' | 'color'>
  onSettings: () => void
  onLogout: () => void
  /**
   * Without it the menu has no connection entry.
   */
  onNetworkInfo?: () => void
  /**
   * Without it the line under the name is left out.
   */
  cloud?: CloudState
}

/** What a cashier does for themselves: the avatar opens it. */
export function UserMenu({ staff, onSettings, onLogout, onNetworkInfo, cloud }: UserMenuProps) {
  const { t } = useTranslation()
  const [photo, setPhoto] = useStaffPhoto(staff.id)
  const [open, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)
  // The input sits outside the popover, so it stays mounted whether the menu is open or closed.
  const picker = useRef<HTMLInputElement>(null)
  const label = t('nav.user_menu', { name: staff.name })

  const close = () => setOpen(false)
  // Wraps an action so that the menu closes before it runs. The camera entry goes without it: the
  // menu stays open behind the file dialog, and takePhoto closes it once a picture has been
  // handled.
  const then = (act: () => void) => () => {
    close()
    act()
  }
  const takePhoto = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // Taken before the input is emptied, because emptying it also clears its file list.
    const file = target.files?.[0]
    // Emptied, so that the same picture can be picked again.
    target.value = ''
    if (!file) return
    // An unreadable picture and a failed save end alike: the error is swallowed, the former photo
    // is not replaced from here, and the menu closes.
    await cropStaffPhoto(file)
      .then(setPhoto)
      .catch(() => {})
    close()
  }

  return (
    <>
      <button
        ref={trigger}
        type="button"
        aria-label={label}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="rounded-full"
      >
        <StaffAvatar {...staff} photo={photo} size={44} />
      </button>
      <input
        ref={picker}
        type="file"
        accept="image/*"
        data-no-vk
        hidden
        onChange={(event) => void takePhoto(event)}
      />
      <Popover anchorRef={trigger} open={open} onClose={close} label={label} minWidth={280}>
        <div className="px-3 py-2">
          <p className="truncate font-semibold">{staff.name}</p>
          {cloud && (
            <p
              className={mergeClassNames(
                'text-sm',
                cloud === 'online' ? 'text-success-ink' : 'text-warning-ink',
              )}
            >
              {t(CLOUD_NAMES[cloud])}
            </p>
          )}
        </div>
        <Entry icon={Settings} title={t('pos.settings.title')} onClick={then(onSettings)} />
        {onNetworkInfo && (
          <Entry icon={Network} title={t('nav.connection_info')} onClick={then(onNetworkInfo)} />
        )}
        <Entry
          icon={Camera}
          title={t(photo ? 'nav.photo_change' : 'nav.photo_add')}
          onClick={() => picker.current?.click()}
        />
        {photo && (
          <Entry
            icon={Trash2}
            title={t('nav.photo_remove')}
            onClick={then(() => void setPhoto(null).catch(() => {}))}
          />
        )}
        <hr className="my-1" />
        <Entry
          icon={LogOut}
          title={t('nav.logout')}
          className="text-destructive-ink"
          onClick={then(onLogout)}
        />
      </Popover>
    </>
  )
}

interface EntryProps {
  icon: LucideIcon
  title: string
  className?: string
  onClick: () => void
}

/**
 * Renamed to a capital letter because JSX takes a lower-case tag for an HTML element. The
 * remaining props go to ListRow unchanged.
 */
const Entry = ({ icon: Icon, ...rest }: EntryProps) => (
  <ListRow leading={<Icon className="size-5" />} {...rest} />
)
