/**
 * Brings version strings into one form and orders them. Both sides are normalized first; if both
 * then parse as semantic versions, their numbers decide and after them the pre-release labels,
 * otherwise only the numbers between the dots count.
 */
const LEGACY_PRE_RELEASE = /^(\d+\.\d+\.\d+)\.((?:alpha|beta|rc)(?:\.\d+)?)$/i;
const SEMVER = /^(\d+)\.(\d+)\.(\d+)(?:-([\dA-Za-z.-]+))?(?:\+[\dA-Za-z.-]+)?$/;

/**
 * `v1.2.3.Beta.2` becomes `1.2.3-beta.2`, and `1.2` becomes `1.2.0`. Text of another form comes
 * back merely trimmed and without its `v`.
 */
export function normalizeVersion(version: string): string {
  const text = version.trim().replace(/^v/i, '');
  const [, release, label] = LEGACY_PRE_RELEASE.exec(text) ?? [];
  if (label) return `${release}-${label.toLowerCase()}`;
  return /^\d+\.\d+$/.test(text) ? `${text}.0` : text;
}

/** 1, 0 or -1 by the precedence of Semantic Versioning; versions of another form go by their numbers. */
export function compareVersions(left: string, right: string): number {
  const [a, b] = [normalizeVersion(left), normalizeVersion(right)];
  const [parsedA, parsedB] = [parseSemver(a), parseSemver(b)];
  if (!parsedA || !parsedB) return compareFallbackNumeric(a, b);
  return (
    compareNumbers(parsedA.numbers, parsedB.numbers) ||
    comparePreReleases(parsedA.preRelease, parsedB.preRelease)
  );
}

function parseSemver(version: string): { numbers: number[]; preRelease: string[] } | undefined {
  // An empty `preRelease` marks a release. Build metadata after `+` is matched but not captured,
  // so it has no say in the order.
  const match = SEMVER.exec(version);
  return match
    ? { numbers: match.slice(1, 4).map(Number), preRelease: match[4]?.split('.') ?? [] }
    : undefined;
}

function compareFallbackNumeric(a: string, b: string): number {
  const numbersOf = (version: string) => version.split('.').map((part) => Number.parseInt(part, 10) || 0);
  return compareNumbers(numbersOf(a), numbersOf(b));
}

function compareNumbers(a: number[], b: number[]): number {
  const differences = Array.from(
    { length: Math.max(a.length, b.length) },
    (_, index) => (a[index] ?? 0) - (b[index] ?? 0),
  );
  // The first difference that is not zero decides. Missing places count as 0, and a plain 0 lets
  // the caller's `||` go on to the pre-releases.
  return Math.sign(differences.find(Boolean) ?? 0);
}

function comparePreReleases(a: string[], b: string[]): number {
  // A release comes after all of its pre-releases.
  if (a.length === 0 || b.length === 0) return Math.sign(b.length - a.length);
  // Only the shared places are compared. `alpha` against `alpha.1` finds no difference there, so
  // the shorter list comes first.
  const orders = a.slice(0, b.length).map((identifier, index) => compareIdentifiers(identifier, b[index]!));
  return orders.find(Boolean) ?? Math.sign(a.length - b.length);
}

function compareIdentifiers(a: string, b: string): number {
  const [isNumberA, isNumberB] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  // As numbers, `rc.10` comes after `rc.2`; as text it would come before.
  if (isNumberA && isNumberB) return Math.sign(Number(a) - Number(b));
  if (isNumberA !== isNumberB) return isNumberA ? -1 : 1;
  return Number(a > b) - Number(a < b);
}
