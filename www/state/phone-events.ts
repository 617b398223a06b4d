import { create } from 'zustand'

/** Counts what waiters' phones reported; the floor plan reads its tables anew with each. */
export const usePhoneEventsStore = create<{ pulse: number; apply(event?: unknown): void }>((set) => ({
  pulse: 0,
  apply: () => set(({ pulse }) => ({ pulse: pulse + 1 })),
}))
