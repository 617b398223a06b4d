import type { ComponentProps } from 'react'
import { type PosScreenState, usePosScreenStore } from '../screen'
import type { DIALOGS } from './dialogs'

type Name = keyof typeof DIALOGS
/** What a dialog is opened with: its props, but for the one that ends it. */
type DataOf<N extends Name> = Omit<ComponentProps<(typeof DIALOGS)[N]>, 'onClose'>
type Given<N extends Name> = Partial<DataOf<N>> extends DataOf<N> ? [data?: DataOf<N>] : [data: DataOf<N>]

let opened = 0

/** Opens a dialog over those that are open. Each is there once: opened again, it begins anew. */
export function openDialog<N extends Name>(name: N, ...[data]: Given<N>) {
  usePosScreenStore.setState(({ dialogs }) => ({
    dialogs: [
      ...dialogs.filter((dialog) => dialog.name !== name),
      { id: ++opened, name, data: data ?? {}, since: Date.now() },
    ],
  }))
}

/** By its name, or exactly the one that was open. */
export const closeDialog = (which: Name | PosScreenState['dialogs'][number]) =>
  usePosScreenStore.setState(({ dialogs }) =>
    dialogs.some((dialog) => dialog === which || dialog.name === which)
      ? { dialogs: dialogs.filter((dialog) => dialog !== which && dialog.name !== which) }
      : {},
  )

/** What an open dialog was opened with; undefined while it is closed. */
export const dialogData = <N extends Name>(
  name: N,
  { dialogs }: Pick<PosScreenState, 'dialogs'> = usePosScreenStore.getState(),
) => dialogs.find((dialog) => dialog.name === name)?.data as DataOf<N> | undefined
