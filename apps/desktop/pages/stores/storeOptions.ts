/**
 * How every store is made observable. Fields hold plain values that are replaced whole, so that nothing large is
 * wrapped in proxies and whatever a store holds can go to the host as it is; methods can be handed on as callbacks.
 */
export const STORE_OPTIONS = { deep: false, autoBind: true } as const;
