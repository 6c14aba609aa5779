/** No test takes longer, even on a small and busy machine; one that hangs is reported instead of holding up the run. */
export const TEST_LIMIT_MS = 300_000;
