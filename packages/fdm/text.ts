/** A text as the module takes it: no runs of blanks, never empty, at most 600 characters. */
export const fdmText = (text: unknown, fallback: string): string =>
  (
    String(text ?? '')
      .replace(/\s+/g, ' ')
      .trim() || fallback
  ).slice(0, 600)
