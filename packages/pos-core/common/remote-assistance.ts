/** A technician who asks to see and steer this till. */
export interface RdpRequest {
  id: string
  technician_name: string | null
  technician_org: string | null
  technician_role: 'super_admin' | 'technician'
  company_name: string | null
  created_at: string
  /** Seconds left when the back office answered. */
  expires_in: number
}

/** The room in which the technician waits. Its password is held in memory only, and is never logged. */
export interface RdpSession {
  request_id: string
  room: string
  password: string
  signaling_url: string
  technician_name: string | null
  technician_org: string | null
  decision: string | null
  until: string | null
  ice: Record<string, unknown>[]
}

/** What somebody allowed for the whole shop. */
export interface RdpGrant {
  active: boolean
  until: string | null
  granted_by: string | null
}

/** What macOS has to allow before somebody from outside sees the screen, or steers it. */
export type Permission = 'screen' | 'accessibility'

export const HOST_STATUSES = [
  'idle',
  'starting',
  'asking_permission',
  'waiting',
  'connected',
  'error',
  'unavailable',
] as const

export type HostStatus = (typeof HOST_STATUSES)[number]

/** As the screens see it: never the room's password. */
export interface RdpState {
  enabled: boolean
  platform: string
  hostKind: 'android' | 'embedded'
  online: boolean
  requests: RdpRequest[]
  session: Pick<RdpSession, 'request_id' | 'technician_name' | 'technician_org' | 'until' | 'decision'> | null
  grant: RdpGrant
  host: { status: HostStatus; detail: string | null; input: boolean }
  permissions: Permission[]
  consentNotice: boolean
}

/** What the tablet's own screen sharing has to do. */
export type HostCommand = { action: 'start'; connect: RdpSession } | { action: 'stop' }
