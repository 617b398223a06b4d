import type { ReactNode } from 'react'
import { Dialog, type DialogProps } from './dialog'

interface ModalSheetProps extends Pick<DialogProps, 'width' | 'footer' | 'className'> {
  open: boolean
  onClose: () => void
  title: string
  closeLabel: string
  children: ReactNode
}

/** A centred sheet that a press outside, Escape or its close button closes. */
export const ModalSheet = ({ open, ...rest }: ModalSheetProps) => (open ? <Dialog {...rest} /> : null)
