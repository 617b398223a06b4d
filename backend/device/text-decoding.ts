/** The tablet's runtime knows few encodings, and refuses libraries the others: there every byte is its own character. */
export function allowEveryEncoding(runtime: { TextDecoder: typeof TextDecoder } = globalThis) {
  const Own = runtime.TextDecoder
  runtime.TextDecoder = new Proxy(Own, {
    construct(_, [label, options]) {
      try {
        return new Own(label, options)
      } catch {
        return { encoding: 'latin1', fatal: false, ignoreBOM: true, decode: byteForByte }
      }
    },
  })
}

function byteForByte(bytes?: AllowSharedBufferSource): string {
  if (!bytes) return ''
  const view = ArrayBuffer.isView(bytes) ? bytes : new Uint8Array(bytes)
  return Buffer.from(view.buffer, view.byteOffset, view.byteLength).toString('latin1')
}
