/** The tablet's web view, or any other browser on Android. */
export const isAndroid = (userAgent = globalThis.navigator?.userAgent ?? '') => /android/i.test(userAgent)
