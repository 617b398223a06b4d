/*
 * Draws the pages of the on-screen keyboard and the chooser that switches between them. Nearly all
 * state comes in through props: a key press calls type or typeEmoji, a change of page goes through
 * show, and the parent then renders another page. A page is unmounted when it is left, so what it
 * keeps for itself, like the second set of symbols, is forgotten.
 */
import { ArrowBigUp, Grid3x3, Keyboard as KeyboardIcon, Smile } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { EMOJI_PAGES } from './emoji'
import type { Keyboard } from './keyboard'
import {
  Backspace,
  Characters,
  ChooserKey,
  Close,
  EnterKey,
  Key,
  LastKeys,
  type PageProps,
  Row,
  SpaceKey,
} from './keys'
import { ACCENT_ROW, DIGIT_ROW, KEYBOARD_LAYOUTS, type LayoutName, SYMBOL_PAGES } from './layouts'

/**
 * A layout key lights up only while the letters are showing: with qwertz chosen and the numeric
 * page open, only the numeric key is active. The emoji key appears only if the caller allows it.
 */
export function Chooser({ layout, page, show, chooseLayout, emoji }: PageProps) {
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

export function Letters(props: PageProps) {
  const { t } = useTranslation()
  // Shift belongs to the caller's state. It goes to the accent and letter rows but not to the
  // digits, which have no capitals.
  const { layout, shift, toggleShift, type, show } = props
  // The table is typed as arrays of any length, so the cast holds only while each layout has
  // exactly three rows; a fourth would not be drawn.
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
        <Key weight={1.5} title={t('components.keyboard.shift')} active={shift} onClick={toggleShift}>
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

export function Symbols(props: PageProps) {
  const { type, show } = props
  // False shows the first symbol page and a key labelled #+=, true the second and a key labelled
  // 123. Coming back from the letters mounts the component anew and starts at the first.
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

export function Numbers(props: Keyboard) {
  // The string below is spread into single characters, one key each: with a one-character sign
  // that makes twelve, four rows of three, with the sign left of the 0 and the point right of it.
  // Each character is also the React key, so the sign must not repeat a digit or the point.
  const { type, enter, sign } = props
  const tall = 'h-14 w-full text-2xl short:h-12 low:h-10'
  return (
    <div className="flex gap-1.5">
      <div className="grid flex-[3] grid-cols-3 gap-1.5">
        {[...`789456123${sign}0.`].map((character) => (
          <Key key={character} className={tall} onClick={() => type(character)}>
            {character}
          </Key>
        ))}
      </div>
      <div className="flex flex-1 flex-col gap-1.5 *:min-h-0 *:w-full *:flex-1">
        <Backspace {...props} />
        <ChooserKey {...props} weight={1} />
        <Close {...props} weight={1} />
        <EnterKey enter={enter} />
      </div>
    </div>
  )
}

/**
 * Must differ from the keys in EMOJI_PAGES, because a tab is found by its key alone.
 */
const RECENT = '__recent__'

export function Emoji(props: Keyboard) {
  const { t } = useTranslation()
  const { recent, emojiTab, chooseEmojiTab, type, typeEmoji, show } = props
  // The recent tab exists only while there are recent glyphs. If emojiTab names no tab in this
  // list, find gives undefined and the grid stays empty, while the tabs above it can still be
  // tapped. Glyphs serve as React keys, so recent should hold none twice.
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
          <Key
            key={page.key}
            title={page.title}
            active={page.key === emojiTab}
            onClick={() => chooseEmojiTab(page.key)}
          >
            {page.tab}
          </Key>
        ))}
      </div>
      <div className="grid max-h-56 grid-cols-[repeat(auto-fill,minmax(2.75rem,1fr))] gap-1 overflow-y-auto">
        {tabs
          .find((page) => page.key === emojiTab)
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
        <SpaceKey weight={5} type={type} />
        <Backspace {...props} weight={1.5} />
        <Close {...props} />
      </Row>
    </>
  )
}
