import { useState } from 'react'
import { isAndroid } from '../shell/android'

const key = () => (isAndroid() ? 'zoltpos-sidebar-collapsed-android' : 'zoltpos-sidebar-collapsed')

/** Whether the side bar shows icons only; remembered, and at first so where there is little room. */
export function useCollapsed() {
  const [collapsed, setCollapsed] = useState(() => {
    const small = isAndroid() || window.innerWidth <= 1024
    try {
      const kept = localStorage.getItem(key())
      return kept === null ? small : kept === '1'
    } catch {
      return small
    }
  })
  const toggle = () => {
    setCollapsed(!collapsed)
    try {
      localStorage.setItem(key(), collapsed ? '0' : '1')
    } catch {
      // Kept until the page closes.
    }
  }
  return [collapsed, toggle] as const
}
