/** The editor page's entry. */
export {}
