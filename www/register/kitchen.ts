import { countCartItems } from '@zoltpos/pos-core/cart-lines'
import { type Answer, api } from '../shell/api'
import { translator } from '../shell/i18n/translator'
import { uiError } from '../state/dialogs'
import { fiscalRefusalText, unsentText } from '../state/fiscal-texts'
import { useCartStore } from './cart/cart'
import { persistAllNewItems } from './cart/saving'
import { courseLabel, courseOf, coursesInCart, isAutoFireCourse, isUnsent } from './courses'
import { closeDialog, openDialog } from './dialogs/open'
import { goHome } from './leaving'
import { tell } from './message'
import { reloadCart } from './order'
import { staff } from './sale'
import { type FiredCourse, usePosScreenStore } from './screen'

const screen = usePosScreenStore
const lines = () => useCartStore.getState().items

const isFired = (line: Parameters<typeof isUnsent>[0]) => !isUnsent(line)

/** What the kitchen already has, course by course. */
function firedCoursesInOrder(): FiredCourse[] {
  const fired = lines().filter(isFired)
  return coursesInCart(fired).map((course) => ({
    course,
    count: countCartItems(fired.filter((line) => courseOf(line) === course)),
    label: courseLabel(course),
  }))
}

/** Asks which courses to send again. */
export function askResend(wanted: (course: number) => boolean = () => true) {
  const options = firedCoursesInOrder()
  if (!options.length) return
  const preselected = options.map(({ course }) => course).filter(wanted)
  openDialog('resend', { options, preselected })
}

/** Sends the order to the kitchen: all of it, or its first services when it is served course by course. */
export async function sendComanda(): Promise<void> {
  if (screen.getState().kitchenBusy) return
  screen.setState({ kitchenBusy: true })
  try {
    await send()
  } finally {
    screen.setState({ kitchenBusy: false })
  }
}

async function send() {
  const { orderId, tableId } = useCartStore.getState()
  if (!orderId) return
  const { suiteMode } = screen.getState()
  const isFirst = (course: number) => !suiteMode || course <= 1
  const own = lines().filter((line) => isFirst(courseOf(line)))
  if (own.length && own.every(isFired)) return askResend(isFirst)

  await persistAllNewItems()
  const staffId = staff()?.id ?? null
  const answer = suiteMode
    ? await api.fireCourse(orderId, 1, { upTo: true, staffId })
    : await api.fireAll(orderId, staffId)
  if (await reportUnsent(answer)) return
  const alone = suiteMode ? await fireAutoCourses(orderId, isFirst) : 0
  if (useCartStore.getState().orderId !== orderId) return
  if (tableId) {
    // Something may have been rung up while the kitchen was told.
    useCartStore.getState().leaveOrder()
    return goHome()
  }
  await reloadCart('riapertura conto')
  if (answer.ok && answer.fired + alone > 0) tell('ok', translator.t('pos.comanda_sent_counter'), 2500)
}

/** True: the kitchen got nothing, and the waiter has read why. */
async function reportUnsent(answer: Answer<'db:orders:fire-all'>): Promise<boolean> {
  if (answer.ok) return false
  await uiError(unsentText(answer))
  return true
}

/** Courses that leave by themselves whenever something is sent. Answers how many lines that were. */
async function fireAutoCourses(orderId: string, isDone: (course: number) => boolean): Promise<number> {
  let fired = 0
  const waiting = new Set(lines().filter(isUnsent).map(courseOf))
  for (const course of waiting) {
    if (isDone(course) || !isAutoFireCourse(course)) continue
    const answer = await api.fireCourse(orderId, course, { staffId: staff()?.id })
    if (await reportUnsent(answer)) break
    if (answer.ok) fired += answer.fired
  }
  return fired
}

/** Calls one course. */
export async function fireSuite(course: number): Promise<void> {
  const { orderId } = useCartStore.getState()
  const own = lines().filter((line) => courseOf(line) === course)
  if (!orderId || screen.getState().busyFire !== null) return
  if (own.length && own.every(isFired)) return askResend((fired) => fired === course)

  screen.setState({ busyFire: course })
  try {
    await persistAllNewItems()
    const answer = await api.fireCourse(orderId, course, { staffId: staff()?.id })
    if (await reportUnsent(answer)) return
    await fireAutoCourses(orderId, (fired) => fired === course)
    if (useCartStore.getState().orderId === orderId) await reloadCart('invio in cucina')
  } finally {
    screen.setState({ busyFire: null })
  }
}

/** One course out of the kitchen dialog; the first services leave together. */
export async function sendCourse(course: number): Promise<void> {
  if (course <= 1) return sendComanda()
  screen.setState({ kitchenBusy: true })
  try {
    await fireSuite(course)
  } finally {
    screen.setState({ kitchenBusy: false })
  }
}

export async function doResend(courses: readonly number[]): Promise<void> {
  const { orderId } = useCartStore.getState()
  if (!orderId || !courses.length) return
  screen.setState({ busyFire: -1 })
  try {
    await persistAllNewItems()
    for (const course of courses) {
      const answer = await api.resendKitchen(orderId, course, { staffId: staff()?.id })
      if (answer.ok) continue
      // The courses before it are on their way.
      await uiError(fiscalRefusalText(answer, 'order'))
      break
    }
    if (useCartStore.getState().orderId === orderId) await reloadCart('invio in cucina')
  } finally {
    screen.setState({ busyFire: null })
    closeDialog('resend')
  }
}

/** Whether this order is served course by course. */
export async function toggleSuite(): Promise<void> {
  const suiteMode = !screen.getState().suiteMode
  // Without courses nobody sees into which one new dishes go.
  screen.setState({ suiteMode, defaultCourse: 1 })
  const { orderId } = useCartStore.getState()
  if (!orderId) return
  await api
    .updateOrder(orderId, { suite_mode: suiteMode ? 1 : 0 })
    .catch((error) => console.error('suite_mode persist failed', error))
}
