/*
 * Names the courses of a meal and works out how far the lines of a cart have got through them. The
 * definitions live in one module variable, which setCourseDefs replaces as a whole; labels and
 * choices are read from it at each call. The functions on cart lines keep no state: they group by
 * courseOf and judge by isUnsent, and courseProgress combines both into one summary.
 */
import { countCartItems } from '@zoltpos/pos-core/cart-lines'
import { translator } from '../shell/i18n/translator'
import type { CartLine } from './cart/cart'

// 0 is the cover course, 1 and up are the courses in serving order; a line without one belongs to 1.
// The first two leave for the kitchen together.

export const SUITE_COURSES_KEY = 'suite.courses'

export interface CourseDef {
  course: number
  label: string
  /** Leaves for the kitchen with whatever else is sent. */
  auto_fire: boolean
}

const DEFAULT_COURSE_LABELS: Record<number, string> = {
  0: 'Couvert',
  1: 'Entrées',
  2: 'Premiers plats',
  3: 'Plats',
  4: 'Desserts',
  5: 'Extra',
}

/**
 * A missing key gives an empty string, which lets the callers chain fallbacks with ||. The blank n
 * keeps a placeholder out of the text when no number is given, and the trim removes the space that
 * it leaves.
 */
const text = (key: string, values?: object): string => {
  const found = translator.exists(key) ? translator.t(key as 'courses.generic', { n: '', ...values }) : ''
  return found.trim()
}

const translated = (course: number) => text(`courses.c${course}`) || DEFAULT_COURSE_LABELS[course]

const defaultCourseLabel = (course: number): string => translated(course) || `Service ${course}`

export const defaultCourseDefs = (): CourseDef[] =>
  [1, 2, 3, 4, 5].map((course) => ({ course, label: defaultCourseLabel(course), auto_fire: false }))

/**
 * These labels are made in the language that is active when the module loads. As custom is false,
 * courseLabel passes over them and translates afresh.
 */
let installed = { defs: defaultCourseDefs(), custom: false }

/** `custom`: the shop named its courses itself. */
export function setCourseDefs(defs: CourseDef[], custom = true) {
  installed = { defs, custom }
}

export const getCourseDefs = () => installed.defs

/** Where a line can be put: the cover course, and those of the shop, which may have named one twice. */
export const coursesToChoose = () => [...new Set([0, ...installed.defs.map(({ course }) => course)])]

const defOf = (course: number) => installed.defs.find((def) => def.course === course)

export const isAutoFireCourse = (course: number) => Boolean(defOf(course)?.auto_fire)

/**
 * The shop's own name wins, then the translation or built-in name, then the generic wording with
 * the number. The cover course never takes a name from the shop's list.
 */
export const courseLabel = (course: number): string =>
  (installed.custom && course >= 1 && defOf(course)?.label) ||
  translated(course) ||
  text('courses.generic', { n: course }) ||
  `Service ${course}`

export function parseCourseDefs(stored: string | null | undefined): CourseDef[] {
  let list: unknown
  try {
    // Null and an empty string are parsed as "null", which is no array and so ends in the default
    // courses.
    list = JSON.parse(stored || 'null')
  } catch {
    list = null
  }
  // Entries are dropped one by one, so a bad one doesn't cost the others. A course of 2.7 becomes
  // 2, one that is no number fails the comparison with 1, and only a real true switches auto_fire
  // on.
  const defs = (Array.isArray(list) ? list : [])
    .filter((entry): entry is Record<string, unknown> => typeof entry === 'object' && entry !== null)
    .map((entry) => ({
      course: Math.trunc(Number(entry.course)),
      label: String(entry.label ?? '').trim(),
      auto_fire: entry.auto_fire === true,
    }))
    .filter(({ course, label }) => course >= 1 && Number.isFinite(course) && label)
    .sort((a, b) => a.course - b.course)
  return defs.length ? defs : defaultCourseDefs()
}

type CourseLine = Pick<CartLine, 'course' | 'product_name' | 'qty' | 'db_id' | 'status'>

export const courseOf = (line: Pick<CartLine, 'course'>) => line.course ?? 1

/**
 * A line that was never saved counts as unsent whatever its status says.
 */
export const isUnsent = (line: Pick<CartLine, 'db_id' | 'status'>) => !line.db_id || line.status === 'pending'

const ofCourse = <Line extends CourseLine>(lines: readonly Line[], course: number) =>
  lines.filter((line) => courseOf(line) === course)

export const coursesInCart = (lines: readonly CourseLine[]): number[] =>
  [...new Set(lines.map(courseOf))].sort((a, b) => a - b)

/**
 * Looks only at lines that are saved and still wait; courseHasUnsaved answers for those without a
 * db_id.
 */
export const courseHasPendingSaved = (lines: readonly CourseLine[], course: number) =>
  ofCourse(lines, course).some((line) => line.db_id && line.status === 'pending')

export const courseHasUnsaved = (lines: readonly CourseLine[], course: number) =>
  ofCourse(lines, course).some((line) => !line.db_id)

export const courseQty = (lines: readonly CourseLine[], course: number) =>
  countCartItems(ofCourse(lines, course))

export interface CourseProgress {
  courses: { course: number; qty: number; sent: boolean }[]
  /** How many courses the kitchen has, of how many. */
  sent: number
  total: number
  /**
   * The lowest course with an unsent line; null when everything has gone or the cart is empty.
   */
  next: number | null
}

export function courseProgress(lines: readonly CourseLine[]): CourseProgress {
  // Folds course 0 into 1, since both leave together. The lines are copied, so the cart keeps its
  // own course numbers.
  const together = lines.map((line) => ({ ...line, course: Math.max(1, courseOf(line)) }))
  const courses = coursesInCart(together).map((course) => {
    const own = ofCourse(together, course)
    // One waiting line is enough to make the whole course unsent, even if its other lines are
    // already in the kitchen.
    return { course, qty: countCartItems(own), sent: !own.some(isUnsent) }
  })
  return {
    courses,
    sent: courses.filter((course) => course.sent).length,
    total: courses.length,
    next: courses.find((course) => !course.sent)?.course ?? null,
  }
}
