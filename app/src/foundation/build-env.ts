/** Which services the client runs against, and the feature switches fixed at build time. */

/**
 * Production for every build: development starts and installations share its keys and services,
 * and a changed build never makes the device identity anew under another key.
 */
export function buildEnv(): 'prod' {
  return 'prod'
}

/** Lets pages connect straight to the local core instead of going through the cloud gateway. */
export const LOCAL_DIRECT_ENABLED: boolean = true
