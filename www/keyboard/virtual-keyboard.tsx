import {
  ArrowBigUp,
  ChevronDown,
  CornerDownLeft,
  Delete,
  Grid3x3,
  Keyboard as KeyboardIcon,
  Smile,
  Space,
} from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { mergeClassNames } from '../ui/class-names'
import { EMOJI_PAGES } from './emoji'
import { createLift } from './keep-visible'
import { createKeyboard, type Keyboard } from './keyboard'
import { ACCENT_ROW, DIGIT_ROW, KEYBOARD_LAYOUTS, type LayoutName, SYMBOL_PAGES } from './layouts'

interface VirtualKeyboardProps {
  /** For every field, however it got the focus, and never the system's own keyboard. */
  kiosk?: boolean
  emoji?: boolean
}

export function VirtualKeyboard({ kiosk = false, emoji = true }: VirtualKeyboardProps) {
  const { t } = useTranslation()
  const [keyboard] = useState(createKeyboard)
  const state = useStore(keyboard.store)
  const [lift] = useState(createLift)
  const panel = useRef<HTMLDivElement>(null)
  const { shown, page, choosing, level } = state

  useEffect(() => keyboard.attach({ kiosk }), [keyboard, kiosk])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page has another height.
  useEffect(() => {
    if (!shown) return
    const frame = requestAnimationFrame(() => {
      const field = keyboard.field()
      if (field && panel.current) lift.keepVisible(field, panel.current)
    })
    return () => cancelAnimationFrame(frame)
  }, [shown, page, choosing, level])
  useEffect(() => (shown ? lift.putBack : undefined), [shown, lift])

  if (!shown) return null
  return createPortal(
    <div
      ref={panel}
      role="toolbar"
      aria-label={t('components.keyboard.keyboard')}
      data-layer={level}
      style={{ zIndex: level }}
      // The field keeps the focus.
      onMouseDown={(event) => event.preventDefault()}
      className="fixed inset-x-0 bottom-0 animate-slide-up border-t bg-muted/90 p-2 shadow-lg backdrop-blur-lg"
    >
      <div
        className={mergeClassNames(
          'mx-auto flex max-w-3xl flex-col gap-1.5',
          page === 'numeric' && 'max-w-md',
        )}
      >
        {choosing && <Chooser {...state} emoji={emoji} />}
        {page === 'letters' && <Letters {...state} emoji={emoji} />}
        {page === 'symbols' && <Symbols {...state} emoji={emoji} />}
        {page === 'numeric' && <Numbers {...state} />}
        {page === 'emoji' && <Emoji {...state} />}
      </div>
    </div>,
    document.body,
  )
}

type PageProps = Keyboard & { emoji: boolean }

interface KeyProps {
  children: ReactNode
  /** Its share of the row. */
  weight?: number
  title?: string
  active?: boolean
  primary?: boolean
  className?: string
  /** Writes as soon as the finger is down, so that two thumbs can type. */
  onPress?: () => void
  /** For keys that take the keyboard, or themselves, away: the press has to end on them. */
  onClick?: () => void
}

const Key = ({ children, weight = 1, title, active, primary, className, onPress, onClick }: KeyProps) => (
  <button
    type="button"
    tabIndex={-1}
    title={title}
    aria-label={title}
    onPointerDown={onPress}
    onClick={onClick}
    style={{ flexGrow: weight }}
    className={mergeClassNames(
      'flex h-12 min-w-10 basis-0 items-center justify-center rounded-lg bg-card-solid px-1 text-lg font-semibold shadow-sm',
      'transition-transform duration-75 active:scale-95 active:bg-primary active:text-primary-foreground',
      'short:h-10 low:h-9 [&_svg]:size-5',
      active && 'bg-primary-soft text-primary-ink',
      primary && 'bg-primary text-primary-foreground',
      className,
    )}
  >
    {children}
  </button>
)

const Row = ({ children, indented }: { children: ReactNode; indented?: boolean }) => (
  <div className={mergeClassNames('flex gap-1.5', indented && 'px-[3%]')}>{children}</div>
)

const Characters = ({ row, type, upper }: { row: string; type: Keyboard['type']; upper?: boolean }) =>
  [...row].map((character) => {
    const shown = upper ? character.toUpperCase() : character
    return (
      <Key key={character} onPress={() => type(shown)}>
        {shown}
      </Key>
    )
  })

function Chooser({ layout, page, show, chooseLayout, emoji }: PageProps) {
  const { t } = useTranslation()
  return (
    <fieldset aria-label={t('components.keyboard.choose')} className="flex gap-1.5">
      {(Object.keys(KEYBOARD_LAYOUTS) as LayoutName[]).map((name) => (
        <Key
          key={name}
          active={page === 'letters' && name === layout}
          className="text-sm"
          onClick={() => chooseLayout(name)}
        >
          {name.toUpperCase()}
        </Key>
      ))}
      <Key active={page === 'numeric'} className="gap-2 text-sm" onClick={() => show('numeric')}>
        <Grid3x3 />
        {t('components.keyboard.numeric')}
      </Key>
      {emoji && (
        <Key title={t('components.keyboard.emojis')} active={page === 'emoji'} onClick={() => show('emoji')}>
          <Smile />
        </Key>
      )}
    </fieldset>
  )
}

const Backspace = ({ backspace, weight }: Pick<Keyboard, 'backspace'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('common.delete')} onPress={backspace}>
      <Delete />
    </Key>
  )
}

const Close = ({ close, weight = 1.2 }: Pick<Keyboard, 'close'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('components.keyboard.close')} onClick={close}>
      <ChevronDown />
    </Key>
  )
}

const ChooserKey = ({
  choosing,
  toggleChooser,
  weight = 1.2,
}: Pick<Keyboard, 'choosing' | 'toggleChooser'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('components.keyboard.choose')} active={choosing} onClick={toggleChooser}>
      <KeyboardIcon />
    </Key>
  )
}

/** Emoji, space and Enter, as on every page with letters or signs. */
const LastKeys = ({ emoji, show, type, enter }: PageProps) => {
  const { t } = useTranslation()
  return (
    <>
      {emoji && (
        <Key weight={1.2} title={t('components.keyboard.emojis')} onClick={() => show('emoji')}>
          <Smile />
        </Key>
      )}
      <Key weight={4} onPress={() => type(' ')}>
        <Space />
      </Key>
      <Key weight={1.5} primary onClick={enter}>
        <CornerDownLeft />
      </Key>
    </>
  )
}

function Letters(props: PageProps) {
  const { layout, shift, toggleShift, type, show } = props
  const [first, second, third] = KEYBOARD_LAYOUTS[layout] as [string, string, string]
  return (
    <>
      <Row>
        <Characters row={DIGIT_ROW} type={type} />
      </Row>
      <Row>
        <Characters row={ACCENT_ROW} type={type} upper={shift} />
      </Row>
      <Row>
        <Characters row={first} type={type} upper={shift} />
      </Row>
      <Row indented>
        <Characters row={second} type={type} upper={shift} />
      </Row>
      <Row>
        <Key weight={1.5} active={shift} onPress={toggleShift}>
          <ArrowBigUp fill={shift ? 'currentColor' : 'none'} />
        </Key>
        <Characters row={third} type={type} upper={shift} />
        <Backspace {...props} weight={1.5} />
      </Row>
      <Row>
        <Close {...props} />
        <ChooserKey {...props} />
        <Key weight={1.4} className="text-base" onClick={() => show('symbols')}>
          ?123
        </Key>
        <LastKeys {...props} />
      </Row>
    </>
  )
}

function Symbols(props: PageProps) {
  const { type, show } = props
  const [more, setMore] = useState(false)
  const [first, second, third] = SYMBOL_PAGES[more ? 1 : 0] as [string, string, string]
  return (
    <>
      <Row>
        <Characters row={DIGIT_ROW} type={type} />
      </Row>
      <Row>
        <Characters row={first} type={type} />
      </Row>
      <Row>
        <Characters row={second} type={type} />
      </Row>
      <Row indented>
        <Key weight={1.5} className="text-base" onClick={() => setMore(!more)}>
          {more ? '123' : '#+='}
        </Key>
        <Characters row={third} type={type} />
        <Backspace {...props} weight={1.5} />
      </Row>
      <Row>
        <Close {...props} />
        <Key weight={1.4} className="text-base" onClick={() => show('letters')}>
          ABC
        </Key>
        <LastKeys {...props} />
      </Row>
    </>
  )
}

function Numbers(props: Keyboard) {
  const { type, enter } = props
  const tall = 'h-14 w-full text-2xl short:h-12 low:h-10'
  return (
    <div className="flex gap-1.5">
      <div className="grid flex-[3] grid-cols-3 gap-1.5">
        {[...'789456123,0.'].map((character) => (
          <Key key={character} className={tall} onPress={() => type(character)}>
            {character}
          </Key>
        ))}
      </div>
      <div className="flex flex-1 flex-col gap-1.5 *:min-h-0 *:w-full *:flex-1">
        <Backspace {...props} />
        <ChooserKey {...props} weight={1} />
        <Close {...props} weight={1} />
        <Key primary onClick={enter}>
          <CornerDownLeft />
        </Key>
      </div>
    </div>
  )
}

const RECENT = '__recent__'

function Emoji(props: Keyboard) {
  const { t } = useTranslation()
  const { recent, type, typeEmoji, show } = props
  const [tab, setTab] = useState('smileys')
  const tabs = [
    ...(recent.length
      ? [{ key: RECENT, title: t('components.keyboard.recent'), tab: '🕒', glyphs: recent }]
      : []),
    ...EMOJI_PAGES,
  ]
  return (
    <>
      <div className="no-scrollbar flex gap-1.5 overflow-x-auto">
        {tabs.map((page) => (
          <Key key={page.key} title={page.title} active={page.key === tab} onClick={() => setTab(page.key)}>
            {page.tab}
          </Key>
        ))}
      </div>
      <div className="grid max-h-56 grid-cols-[repeat(auto-fill,minmax(2.75rem,1fr))] gap-1 overflow-y-auto">
        {tabs
          .find((page) => page.key === tab)
          ?.glyphs.map((glyph) => (
            <Key key={glyph} className="bg-transparent text-2xl shadow-none" onClick={() => typeEmoji(glyph)}>
              {glyph}
            </Key>
          ))}
      </div>
      <Row>
        <Key weight={1.5} title={t('components.keyboard.keyboard')} onClick={() => show('letters')}>
          <KeyboardIcon />
        </Key>
        <Key weight={5} onPress={() => type(' ')}>
          <Space />
        </Key>
        <Backspace {...props} weight={1.5} />
        <Close {...props} />
      </Row>
    </>
  )
}
