/*
 * Draws the single keys and rows from which the keyboard's pages are put together. Nothing here
 * keeps state: each key gets the store's functions and values as props and calls them on a click.
 * Widths are shares of a row, handed down to Key as weights.
 */
import { ChevronDown, CornerDownLeft, Delete, Keyboard as KeyboardIcon, Smile, Space } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { mergeClassNames } from '../ui/class-names'
import type { Keyboard } from './keyboard'

/**
 * The whole state of the store, and whether the page offers the way to the emoji.
 */
export type PageProps = Keyboard & { emoji: boolean }

interface KeyProps {
  children: ReactNode
  /** Its share of the row. */
  weight?: number
  /**
   * Tooltip and accessible name in one; a key that shows only an icon has no other name.
   */
  title?: string
  active?: boolean
  primary?: boolean
  className?: string
  onClick: () => void
}

/**
 * Keys grow from a basis of 0, so the weights divide the row: of 1.2, 4 and 1.5 the second gets
 * about 60 percent, gaps aside. As a plain button it submits no form around it, and Tab passes it
 * by.
 */
export const Key = ({ children, weight = 1, title, active, primary, className, onClick }: KeyProps) => (
  <button
    type="button"
    tabIndex={-1}
    title={title}
    aria-label={title}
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

export const Row = ({ children, indented }: { children: ReactNode; indented?: boolean }) => (
  <div className={mergeClassNames('flex gap-1.5', indented && 'px-[3%]')}>{children}</div>
)

/**
 * Spreading splits the row by code points, so a surrogate pair stays whole. The character is also
 * the React key, so a row must not contain one twice.
 */
export const Characters = ({ row, type, upper }: { row: string; type: Keyboard['type']; upper?: boolean }) =>
  [...row].map((character) => {
    // What is shown is exactly what gets typed. The React key stays the small letter, so Shift
    // changes the label without replacing the button.
    const shown = upper ? character.toUpperCase() : character
    return (
      <Key key={character} onClick={() => type(shown)}>
        {shown}
      </Key>
    )
  })

/**
 * A weight left out arrives in Key as undefined and becomes its default of 1.
 */
export const Backspace = ({ backspace, weight }: Pick<Keyboard, 'backspace'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('common.delete')} onClick={backspace}>
      <Delete />
    </Key>
  )
}

export const Close = ({ close, weight = 1.2 }: Pick<Keyboard, 'close'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('components.keyboard.close')} onClick={close}>
      <ChevronDown />
    </Key>
  )
}

/**
 * Stays highlighted for as long as the choice is open; a second press closes it.
 */
export const ChooserKey = ({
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

/**
 * The blank takes the same way as a letter, so Shift is worked out again after it: "Soup."
 * followed by a blank makes the next letter a capital.
 */
export const SpaceKey = ({ type, weight }: Pick<Keyboard, 'type'> & { weight: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} title={t('components.keyboard.space')} onClick={() => type(' ')}>
      <Space />
    </Key>
  )
}

/**
 * The store's enter decides by the field: a text area gets a new line, a single-line field ends
 * and the keyboard closes.
 */
export const EnterKey = ({ enter, weight }: Pick<Keyboard, 'enter'> & { weight?: number }) => {
  const { t } = useTranslation()
  return (
    <Key weight={weight} primary title={t('components.keyboard.enter')} onClick={enter}>
      <CornerDownLeft />
    </Key>
  )
}

/** Emoji, space and Enter, as on every page with letters or signs. */
export const LastKeys = ({ emoji, show, type, enter }: PageProps) => {
  const { t } = useTranslation()
  return (
    <>
      {emoji && (
        <Key weight={1.2} title={t('components.keyboard.emojis')} onClick={() => show('emoji')}>
          <Smile />
        </Key>
      )}
      <SpaceKey weight={4} type={type} />
      <EnterKey weight={1.5} enter={enter} />
    </>
  )
}
