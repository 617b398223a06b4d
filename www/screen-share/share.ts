import { createQueue } from '../shell/turns'
import { joinRoom, type RoomKey, type Word } from './room'

export type Status = 'starting' | 'waiting' | 'connected' | 'error'

interface Sharing extends RoomKey {
  ice: RTCIceServer[]
  screen: MediaStream
  /** The technician's mouse and keys, one after the other. */
  inject(event: unknown): Promise<unknown>
  tell(status: Status, detail?: string): void
}

/** Shows the screen to whoever comes into the room. Ends with the line to the relay. */
export async function shareScreen({ ice, screen, inject, tell, ...key }: Sharing): Promise<void> {
  const room = await joinRoom(key, 'till')
  let line: RTCPeerConnection | null = null
  const act = createQueue()

  const hangUp = () => {
    line?.close()
    line = null
  }

  async function call() {
    hangUp()
    const mine = new RTCPeerConnection({ iceServers: ice })
    line = mine
    for (const track of screen.getVideoTracks()) mine.addTrack(track, screen)
    mine.createDataChannel('input').onmessage = ({ data }) => {
      act(() => inject(JSON.parse(data))).catch(() => {})
    }
    mine.onicecandidate = ({ candidate }) => {
      if (candidate) void room.say({ type: 'candidate', candidate: candidate.toJSON() }).catch(() => {})
    }
    mine.onconnectionstatechange = () => {
      if (mine !== line) return
      if (mine.connectionState === 'connected') tell('connected')
      if (mine.connectionState === 'disconnected' || mine.connectionState === 'failed') tell('waiting')
    }
    await mine.setLocalDescription()
    await room.say({ type: 'offer', sdp: mine.localDescription!.sdp })
  }

  async function hear(word: Word) {
    if (word.type === 'here') await call()
    else if (word.type === 'left') {
      hangUp()
      tell('waiting')
    } else if (word.type === 'answer') await line?.setRemoteDescription(word)
    else if (word.type === 'candidate') await line?.addIceCandidate(word.candidate)
  }

  tell('waiting')
  try {
    const inTurn = createQueue()
    await room.listen((word) => {
      inTurn(() => hear(word)).catch((error) => tell('error', String(error)))
    })
  } finally {
    hangUp()
    room.leave()
  }
}
