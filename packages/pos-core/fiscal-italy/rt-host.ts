interface RtHost {
  host?: string
  port?: number
}

/** Reads the address of the fiscal printer as people write it: with a scheme, a port, a slash at the end. */
export function parseRtHost(text: string | null | undefined): RtHost {
  const address = (text ?? '')
    .trim()
    .replace(/^[a-z][a-z\d+.-]*:\/\//i, '')
    .replace(/\/+$/, '')
  if (!address) return {}
  const [, host = address, digits] =
    /^\[([^\]]+)\](?::(\d{1,5}))?$/.exec(address) ?? /^([^:]+):(\d{1,5})$/.exec(address) ?? []
  const port = Number(digits)
  return port >= 1 && port <= 65_535 ? { host, port } : { host }
}
