// The numbers by which the Belgian authorities know a person, a company, an establishment and a till.

const rest97 = (number: number) => 97 - (number % 97)

/** A national register number; persons born from 2000 on are counted with a 2 in front. */
export function isValidInsz(text: string): boolean {
  const digits = text.replace(/[\s.-]/g, '')
  if (!/^\d{11}$/.test(digits)) return false
  const number = Number(digits.slice(0, 9))
  const check = Number(digits.slice(9))
  return check === rest97(number) || check === rest97(2_000_000_000 + number)
}

const hasCheckDigits = (digits: string) => Number(digits.slice(8)) === rest97(Number(digits.slice(0, 8)))

export function isValidBeVat(text: string): boolean {
  const number = text.replace(/[\s.]/g, '').toUpperCase()
  return /^BE[01]\d{9}$/.test(number) && hasCheckDigits(number.slice(2))
}

export function isValidEstNo(text: string): boolean {
  const number = text.replace(/[\s.]/g, '')
  return /^[2-8]\d{9}$/.test(number) && hasCheckDigits(number)
}

export const isValidPosId = (text: string): boolean => /^C[A-Z]{3}\d{3}[A-Z\d]{7}$/.test(text)
