/*
 * Runs the technician's page: it asks for a session, looks about once a second for the answer,
 * then shows the till's screen and sends mouse and keys back. The click handler waits for
 * `follow`, which waits for `watchScreen` as long as a room is open, so the button stays disabled
 * throughout. Within a room, incoming words drive one WebRTC connection at a time: the till
 * offers, this side answers, and the picture and the data channel arrive over that connection.
 */
import { joinRoom, type Room, type RoomKey, type Word } from '../../www/screen-share/room'

const part = <E extends HTMLElement>(id: string) => document.getElementById(id) as E
const state = part('state')
const video = part<HTMLVideoElement>('screen')
const button = part<HTMLButtonElement>('ask')

const SAYS: Record<string, string> = {
  asking: 'Waiting for the shop’s answer …',
  denied: 'The shop has said no.',
  expired: 'Nobody has answered.',
  ended: 'The session has ended.',
}

button.onclick = async () => {
  button.disabled = true
  const [name, org] = [part<HTMLInputElement>('name').value, part<HTMLInputElement>('org').value]
  const answer = await fetch('/ask', { method: 'POST', body: JSON.stringify({ name, org }) })
  const { id, accepts } = await answer.json()
  state.textContent = accepts
    ? SAYS.asking!
    : 'This till takes no requests: remote assistance is switched off there.'
  await follow(id).catch((error) => {
    state.textContent = String(error)
  })
  button.disabled = false
}

async function follow(id: string) {
  for (;;) {
    const now = await (await fetch(`/look?id=${id}`)).json()
    // Once the room has closed, the loop looks again, and the state it then finds decides whether
    // to go on or to show a final message.
    if (now.state === 'open') await watchScreen(now)
    else if (now.state !== 'asking') {
      state.textContent = SAYS[now.state]!
      return
    }
    await new Promise((next) => setTimeout(next, 1000))
  }
}

async function watchScreen(key: RoomKey) {
  state.textContent = 'The shop has agreed. Waiting for its screen …'
  const room = await joinRoom(key, 'technician')
  let line: RTCPeerConnection | null = null
  const hangUp = () => {
    line?.close()
    line = null
    video.hidden = true
    video.srcObject = null
    state.hidden = false
  }
  async function hear(word: Word) {
    if (word.type === 'left') hangUp()
    if (word.type === 'candidate') await line?.addIceCandidate(word.candidate)
    if (word.type !== 'offer') return
    // A new offer starts afresh, so the former connection and its last picture go first.
    hangUp()
    line = answerCall(room)
    await line.setRemoteDescription(word)
    // Without an argument the browser creates the answer itself, which works because the remote
    // offer is already set.
    await line.setLocalDescription()
    await room.say({ type: 'answer', sdp: line.localDescription!.sdp })
  }
  // Words are chained and handled one at a time. A candidate that arrives while an offer is still
  // being applied waits for it, since `addIceCandidate` needs the remote description.
  let hearing = Promise.resolve()
  await room.listen((word) => {
    hearing = hearing.then(() => hear(word))
  })
  hangUp()
}

function answerCall(room: Room) {
  const line = new RTCPeerConnection()
  line.onicecandidate = ({ candidate }) => {
    if (candidate) void room.say({ type: 'candidate', candidate: candidate.toJSON() })
  }
  line.ontrack = ({ track }) => {
    video.srcObject = new MediaStream([track])
    video.hidden = false
    state.hidden = true
  }
  line.ondatachannel = ({ channel }) =>
    steer((event) => channel.readyState === 'open' && channel.send(JSON.stringify(event)))
  return line
}

/** Mouse and keys over the picture act on the till. */
function steer(send: (event: object) => void) {
  const place = ({ clientX, clientY }: MouseEvent) => {
    const { left, top, width, height } = video.getBoundingClientRect()
    // A place is a fraction of the picture, independent of either screen's size: 200 px into a
    // picture 800 px wide gives x = 0.25.
    return { x: (clientX - left) / width, y: (clientY - top) / height }
  }
  const named = ({ button }: MouseEvent) => ['left', 'middle', 'right'][button] ?? 'left'
  video.onmousemove = (event) => send({ type: 'mouse_move', ...place(event) })
  video.onmousedown = (event) => {
    // Moves first, so that the press lands where the pointer is now.
    send({ type: 'mouse_move', ...place(event) })
    send({ type: 'mouse_down', button: named(event) })
  }
  video.onmouseup = (event) => send({ type: 'mouse_up', button: named(event) })
  video.oncontextmenu = (event) => event.preventDefault()
  video.onwheel = (event) => {
    event.preventDefault()
    send({ type: 'wheel', dx: event.deltaX, dy: event.deltaY })
  }
  const key = (type: string) => (event: KeyboardEvent) => {
    event.preventDefault()
    send({ type, key: event.key })
  }
  video.onkeydown = key('key_down')
  video.onkeyup = key('key_up')
}
