/** Sends JSON and answers whatever came back; rejects when nothing did within 15 s. */
export type CloudPost = (
  url: string,
  body: object,
  headers?: Record<string, string>,
) => Promise<{ status: number; json: unknown }>

export const postJson: CloudPost = async (url, body, headers) => {
  const answer = await fetch(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json', ...headers },
    body: JSON.stringify(body),
    // The body may hold the key: it goes to the address that was asked, nowhere else.
    redirect: 'error',
    signal: AbortSignal.timeout(15_000),
  })
  const text = await answer.text()
  try {
    return { status: answer.status, json: JSON.parse(text) }
  } catch {
    return { status: answer.status, json: null }
  }
}

/** Addresses that may be asked about a key, each once: HTTPS, and this machine while developing. */
export function cloudBases(candidates: (string | null | undefined)[], packaged: boolean): string[] {
  const allowed = (base: string) =>
    /^https:\/\//i.test(base) || (!packaged && /^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?(\/|$)/i.test(base))
  return [...new Set(candidates.map((base) => (base ?? '').replace(/\/+$/, '')))].filter(allowed)
}
