import { closestCenter, DndContext, PointerSensor, useSensor, useSensors } from '@dnd-kit/core'
import { arrayMove, rectSortingStrategy, SortableContext, useSortable } from '@dnd-kit/sortable'
import type { CSSProperties, ReactNode } from 'react'
import { swallowNextClick } from '../../ui/swallow-click'

/** A finger that shakes a little still taps. */
const DRAG_AFTER_PX = 8
const DRAG_LIFT_SCALE = 1.08

interface SortableGroupProps<Item> {
  items: Item[]
  enabled: boolean
  /** The new order, as soon as the finger lifts. */
  onReorder: (items: Item[]) => void
  /** Writes it. */
  onDrop: () => void
  children: ReactNode
}

/** Things that can be dragged into another order. It has no box of its own. */
export function SortableGroup<Item extends { id: string }>(props: SortableGroupProps<Item>) {
  const { items, enabled, onReorder, onDrop, children } = props
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: DRAG_AFTER_PX } }))
  if (!enabled) return children
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      // The end of a drag is no tap on what was dragged.
      onDragStart={swallowNextClick}
      onDragEnd={({ active, over }) => {
        const from = items.findIndex(({ id }) => id === active.id)
        const to = items.findIndex(({ id }) => id === over?.id)
        if (from < 0 || to < 0 || from === to) return
        onReorder(arrayMove(items, from, to))
        onDrop()
      }}
    >
      <SortableContext items={items} strategy={rectSortingStrategy}>
        {children}
      </SortableContext>
    </DndContext>
  )
}

interface SortableProps {
  id: string
  enabled: boolean
  className?: string
  children: ReactNode
}

export function Sortable({ enabled, ...rest }: SortableProps) {
  return enabled ? <Draggable {...rest} /> : rest.children
}

function Draggable({ id, className, children }: Omit<SortableProps, 'enabled'>) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id })
  const style: CSSProperties = {
    transform: transform
      ? `translate(${transform.x}px, ${transform.y}px)${isDragging ? ` scale(${DRAG_LIFT_SCALE})` : ''}`
      : undefined,
    transition,
    zIndex: isDragging ? 1 : undefined,
    position: 'relative',
    touchAction: 'none',
    filter: isDragging ? 'drop-shadow(0 8px 16px rgb(0 0 0 / .25))' : undefined,
  }
  return (
    <div ref={setNodeRef} style={style} {...listeners} className={className}>
      {children}
    </div>
  )
}
