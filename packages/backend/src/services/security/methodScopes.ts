/** The scope that admits every method. */
export const SCOPE_FULL = '*';

/** Whether a connection with these scopes may call the method; without scopes it may call everything. */
export function methodAllowed(method: string, scopes: readonly string[] | undefined): boolean {
  if (!scopes || scopes.length === 0 || scopes.includes(SCOPE_FULL)) return true;
  return scopes.some((scope) => {
    if (scope === method) return true;
    if (scope === 'terminals:*' && method.startsWith('terminal:')) return true;
    return scope.endsWith('*') && method.startsWith(scope.slice(0, -1));
  });
}
