/** The tablet's web view, or any other browser on Android. */
export const isAndroid = () => /android/i.test(globalThis.navigator?.userAgent ?? '')
