/** What the two sides of a room tell each other to find a way between them. */
export type Word =
  | { type: 'here' }
  | { type: 'left' }
  | { type: 'offer' | 'answer'; sdp: string }
  | { type: 'candidate'; candidate: RTCIceCandidateInit }

export interface RoomKey {
  signaling_url: string
  room: string
  password: string
}

export interface Room {
  say(word: Word): Promise<void>
  /** Ends when the relay or the line does. */
  listen(heard: (word: Word) => void): Promise<void>
  leave(): void
}

/** The password opens the till's screen: it goes over a line that nobody can read, or stays on this machine. */
function isPrivateLine(url: string): boolean {
  try {
    const { protocol, hostname } = new URL(url)
    return protocol === 'https:' || (protocol === 'http:' && ['127.0.0.1', 'localhost'].includes(hostname))
  } catch {
    return false
  }
}

/** Takes one side's place in a room at the relay: words go out as requests and come in on one long answer. */
export async function joinRoom(key: RoomKey, role: 'till' | 'technician'): Promise<Room> {
  const { signaling_url, room, password } = key
  if (!isPrivateLine(signaling_url)) throw new Error('insecure_relay')
  const ending = new AbortController()
  const ask = async (action: 'join' | 'say', word?: Word) => {
    const answer = await fetch(`${signaling_url}/${action}`, {
      method: 'POST',
      body: JSON.stringify({ room, password, role, word }),
      signal: ending.signal,
    })
    if (!answer.ok) throw new Error(`relay_${answer.status}`)
    return answer
  }
  const joined = await ask('join')
  return {
    say: async (word) => void (await ask('say', word)),
    async listen(heard) {
      const reader = joined.body!.pipeThrough(new TextDecoderStream()).getReader()
      let rest = ''
      for (;;) {
        const { done, value = '' } = await reader.read()
        if (done) return
        const lines = (rest + value).split('\n')
        rest = lines.pop() ?? ''
        for (const line of lines) if (line) heard(JSON.parse(line))
      }
    },
    leave: () => ending.abort(),
  }
}
