/** Switches that are on unless somebody turned them off: only "0" is off, a missing setting is on. */
export const settingOn = (value: string | null | undefined): boolean => value?.trim() !== '0'
