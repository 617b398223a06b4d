import { createHash } from 'node:crypto'

/** For what several tills make of the same news, each by itself: it has one id on all of them. */
export function sharedId(about: string): string {
  const hash = createHash('sha256').update(about).digest('hex')
  return hash.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-8$3-8$4-$5')
}
