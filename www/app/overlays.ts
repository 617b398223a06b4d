import type { ComponentType } from 'react'
import { CriticalUpdateDialog } from '../overlays/critical-update-dialog'
import { SupervisorDialog } from '../overlays/supervisor-dialog'
import { VoidReasonDialog } from '../overlays/void-reason-dialog'
import { ToastHost } from '../ui/toast'

/** What lies over every page. The table of layers decides what covers what. */
export const KDS_OVERLAYS: ComponentType[] = [ToastHost, SupervisorDialog, CriticalUpdateDialog]

export const TILL_OVERLAYS: ComponentType[] = [...KDS_OVERLAYS, VoidReasonDialog]
