/** Many providers refuse a request that offers more tools than these. */
export const MAX_OFFERED_TOOLS = 128;
