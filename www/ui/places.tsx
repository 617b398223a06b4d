import type { Key, ReactElement, ReactNode } from 'react'
import { mergeClassNames } from './class-names'
import { useRested } from './resting-hand'

interface Place {
  key: Key | null
  entry: ReactElement
  /** No longer in the list. */
  gone?: boolean
}

/** Everything where it was; what has ended stays as it was last, and what is new comes after it. */
function keepPlaces(shown: readonly Place[], now: readonly Place[]): Place[] {
  const left = new Map(now.map((place) => [place.key, place]))
  const kept = shown.map((place) => {
    const there = left.get(place.key)
    left.delete(place.key)
    return there ?? { ...place, gone: true }
  })
  return [...kept, ...left.values()]
}

interface PlacesProps {
  className?: string
  label?: string
  /** Each with its key. */
  children: ReactElement[]
  /** In place of an empty list. */
  empty?: ReactNode
}

/** A list whose entries keep their places while a hand works: whoever taps one after the other hits what they mean. */
export function Places({ className, label, children, empty }: PlacesProps) {
  const now: Place[] = children.map((entry) => ({ key: entry.key, entry }))
  const places = useRested(now, keepPlaces)
  if (!places.length) return empty
  return (
    <ul aria-label={label} className={className}>
      {places.map(({ key, entry, gone }) => (
        <li key={key} inert={gone} className={mergeClassNames(gone && 'opacity-40')}>
          {entry}
        </li>
      ))}
    </ul>
  )
}
