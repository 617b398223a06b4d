import { randomUUID } from 'node:crypto'

/**
 * Thousands of rows as the text in which they travel: as objects they would keep the one thread busy with its memory.
 * The same list has the same mark, so whoever has it already needn't get it again.
 */
export class LongList<Row> {
  readonly mark = randomUUID()

  /** JSON without the brackets around it, cut anywhere. */
  constructor(readonly text: readonly Buffer[]) {}

  rows(): Row[] {
    return JSON.parse(`[${Buffer.concat(this.text)}]`)
  }
}

/** What arrives of an answer at the other end of the bridge. */
export type Arrived<Answer> = Answer extends LongList<infer Row> ? Row[] : Answer
