/**
 * Keeps the latest samples of each metric in a map under the full name and prints them as text.
 * gauge and counter wrap one value and go through set, which checks the name and the help; render
 * works on the sorted copies from list. Nothing is added up here: a second counter call replaces
 * the first value, so callers pass totals.
 */
const DEFAULT_PREFIX = 'tovrel';

/**
 * Metric names may hold colons, label names may not.
 */
const NAME_RE = /^[A-Za-z_:][\w:]*$/;
const LABEL_RE = /^[A-Za-z_]\w*$/;

export type Labels = Record<string, string | number | boolean>;

export interface MetricSample {
  labels?: Labels;
  value: number;
}

export interface MetricFamily {
  /** With the registry's prefix. */
  name: string;
  help: string;
  type: string;
  samples: MetricSample[];
}

/** Metric families by name, and their text in the Prometheus exposition format. Callers omit the prefix. */
export class PrometheusRegistry {
  readonly #prefix: string;
  readonly #families = new Map<string, MetricFamily>();

  constructor({ prefix = DEFAULT_PREFIX }: { prefix?: string } = {}) {
    this.#prefix = prefix;
  }

  /** The full name. */
  fq(name: string): string {
    requireMetricName(name);
    return this.#prefix ? `${this.#prefix}_${name}` : name;
  }

  gauge(name: string, help: string, value: number, labels?: Labels): void {
    this.set(name, help, 'gauge', [{ labels, value }]);
  }

  counter(name: string, help: string, value: number, labels?: Labels): void {
    this.set(name, help, 'counter', [{ labels, value }]);
  }

  /** Replaces a family of the same name. */
  set(name: string, help: string, type: string, samples: MetricSample[]): void {
    const fullName = this.fq(name);
    // The prefix is first checked here, as part of the whole name: "9x" would give "9x_up", which
    // is refused.
    requireMetricName(fullName);
    if (!help) throw new Error(`metric ${fullName} needs help text`);
    // The samples are stored without a copy, so a caller that changes its array later changes the
    // metric.
    this.#families.set(fullName, { name: fullName, help, type, samples });
  }

  has(name: string): boolean {
    return this.#families.has(this.fq(name));
  }

  remove(name: string): boolean {
    return this.#families.delete(this.fq(name));
  }

  size(): number {
    return this.#families.size;
  }

  /** Copies, by name. */
  list(): MetricFamily[] {
    return structuredClone([...this.#families.values()]).sort((a, b) => a.name.localeCompare(b.name));
  }

  render(): string {
    // A sample that is not finite gives an empty text, which is dropped here to avoid a blank
    // line; the HELP and TYPE lines stay.
    return this.list()
      .flatMap(({ name, help, type, samples }) => [
        `# HELP ${name} ${escapeLine(help)}`,
        `# TYPE ${name} ${type}`,
        ...samples.flatMap(({ labels, value }) => renderSampleLine(name, labels, value) || []),
      ])
      .map((line) => `${line}\n`)
      .join('');
  }
}

/** The empty text for a value that is not finite. */
export function renderSampleLine(name: string, labels: Labels | undefined, value: number): string {
  if (!Number.isFinite(value)) return '';
  const pairs = sortedLabels(labels).map(([label, text]) => {
    // Label names are not checked when a metric is set, so a bad one makes the rendering fail.
    if (!LABEL_RE.test(label)) throw new Error(`invalid label name: ${label}`);
    // Quotes are escaped after the backslashes; the other way round, the backslash put before a
    // quote would be doubled.
    return `${label}="${escapeLine(String(text)).replaceAll('"', '\\"')}"`;
  });
  return pairs.length > 0 ? `${name}{${pairs.join(',')}} ${value}` : `${name} ${value}`;
}

export function sortedLabels(labels: Labels = {}) {
  // A fixed order gives the same line for the same labels, however the caller ordered them.
  return Object.entries(labels).sort(([a], [b]) => (a < b ? -1 : 1));
}

function requireMetricName(name: string): void {
  if (!NAME_RE.test(name)) throw new Error(`invalid metric name: ${name}`);
}

function escapeLine(text: string): string {
  return text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n');
}
