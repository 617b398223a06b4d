/*
 * Draws one category as a press button, either with its name or as a bare icon. The category's own
 * colour is set as an inline style, and the classes take over where it has none. Both a click and
 * a long press start on the same button, so the click handler asks the long-press hook before it
 * passes a click on.
 */
import { GripVertical } from 'lucide-react'
import { contrastTextColor, hexWithAlpha } from '../../format/colour'
import { CategoryIcon } from '../../icons/category-icon'
import { resolveCategoryIcon } from '../../icons/resolve-icon'
import { mergeClassNames } from '../../ui/class-names'
import { useLongPress } from '../../ui/long-press'
import type { Category } from '../screen'

/** Chips are pressed hundreds of times a day: as high as a thumb is wide. */
export const CHIP =
  'flex h-11 min-w-11 items-center justify-center gap-2 rounded-xl border border-transparent bg-secondary px-3.5 ' +
  'text-sm font-medium transition-[transform,background-color] duration-100 active:scale-[.97] touch:min-h-12 ' +
  'group-data-dense/bar:gap-1.5 group-data-dense/bar:px-2'

/**
 * An active chip is filled with the full colour and gets a text colour to contrast with it; an
 * inactive one has a 14% tint and a 45% border. Undefined leaves the background to the classes.
 */
const chipColours = (color: string | null | undefined, active: boolean) => {
  if (!color) return undefined
  return active
    ? { background: color, color: contrastTextColor(color) }
    : { background: hexWithAlpha(color, 0.14), borderColor: hexWithAlpha(color, 0.45) }
}

interface CategoryChipProps {
  cat: Pick<Category, 'id' | 'name' | 'color' | 'icon'>
  active: boolean
  onClick: () => void
  onLongPress?: () => void
  editMode?: boolean
  /**
   * The name then moves to the label and tooltip. Without a usable icon its first two characters
   * stand in, so "drinks" reads "DR"; spreading the string keeps a surrogate pair whole.
   */
  iconOnly?: boolean
}

export function CategoryChip({ cat, active, onClick, onLongPress, editMode, iconOnly }: CategoryChipProps) {
  const press = useLongPress(onLongPress, { disabled: editMode })
  const { name, color, icon } = cat
  return (
    <button
      type="button"
      aria-pressed={active}
      aria-label={iconOnly ? name : undefined}
      title={iconOnly ? name : undefined}
      {...press.handlers}
      onClick={() => {
        // Without this check, the click that ends a long press would also choose the category
        // behind the dialog just opened.
        if (!press.consumeClick()) onClick()
      }}
      style={chipColours(color, active)}
      className={mergeClassNames(
        CHIP,
        !iconOnly && 'max-w-48 grow',
        active && !color && 'bg-foreground text-background',
        active && 'shadow-sm',
        iconOnly && 'w-12 px-0',
        editMode && 'touch-none ring-2 ring-primary/50',
      )}
    >
      {editMode && <GripVertical className="-ml-1.5 size-4 opacity-60" />}
      {resolveCategoryIcon(icon) ? (
        <CategoryIcon
          icon={icon}
          className={
            iconOnly
              ? 'size-6 text-xl'
              : 'size-5 text-base group-data-dense/bar:size-4.5 group-data-bare/bar:hidden'
          }
        />
      ) : iconOnly ? (
        <b>{[...name].slice(0, 2).join('').toUpperCase()}</b>
      ) : (
        color &&
        !editMode && (
          <span className="size-2 rounded-full" style={{ background: active ? 'currentColor' : color }} />
        )
      )}
      {!iconOnly && <span className="truncate">{name}</span>}
    </button>
  )
}
