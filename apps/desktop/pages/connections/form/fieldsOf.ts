import { LAST_PORT } from '@tovrel/shared/util/isPort.ts';
import type { LucideIcon } from 'lucide-react';
import { type Option, optionsOf } from '../../shell/kit/Option.ts';
import type { SavedEntry } from '../SectionDefinition.ts';
import type { ChoiceField, Form, NumberField, TextField, TextLook } from './Field.ts';
import { portOr } from './typedNumbers.ts';

/** The fields of `Draft` that can take a `Value`. */
type KeyFor<Draft, Value> = { [Key in keyof Draft]-?: Value extends Draft[Key] ? Key : never }[keyof Draft];

/** Makes the rows that each show and set one field of the form's draft. */
export function fieldsOf<Draft>({ draft, change }: Form<Draft>) {
  const set = (key: keyof Draft, value: unknown) => change({ [key]: value } as Partial<Draft>);

  /** Keeps the text as it is typed. `absent` is shown while the draft lacks the field. */
  const text = (
    key: KeyFor<Draft, string>,
    icon: LucideIcon,
    label: string,
    { absent = '', ...look }: TextLook & { absent?: string | number } = {},
  ): TextField => ({
    control: 'text',
    icon,
    label,
    ...look,
    value: String(draft[key] ?? absent),
    onChange: (typed) => set(key, typed),
  });

  return {
    text,

    /** `absent` takes the place of an emptied one. What is no port is marked, and not saved. */
    port: (
      key: KeyFor<Draft, string>,
      icon: LucideIcon,
      label: string,
      look: { absent: number },
    ): TextField => {
      const field = text(key, icon, label, look);
      const isUsable = field.value === '' || portOr(field.value, 0) > 0;
      return isUsable ? field : { ...field, problem: `1–${LAST_PORT}`, refused: true };
    },

    /** Emptying it removes the field. */
    optionalText: (
      key: KeyFor<Draft, string>,
      icon: LucideIcon,
      label: string,
      look?: TextLook,
    ): TextField => ({
      ...text(key, icon, label, look),
      onChange: (typed) => set(key, typed || undefined),
    }),

    /** Emptying it removes the field. */
    number: (key: KeyFor<Draft, number>, icon: LucideIcon, label: string): NumberField => ({
      control: 'number',
      icon,
      label,
      value: draft[key] as number | undefined,
      onChange: (value) => set(key, value),
    }),

    /** One of some fixed values; the first is shown while the draft has none. */
    choice: <Key extends keyof Draft>(
      key: Key,
      icon: LucideIcon,
      label: string,
      labels: Readonly<Record<Draft[Key] & string, string>>,
    ): ChoiceField => ({
      control: 'choice',
      icon,
      label,
      options: optionsOf(labels),
      value: String(draft[key] ?? Object.keys(labels)[0]),
      onChange: (value) => set(key, value),
    }),

    /** True or false; a draft that lacks the field shows as off. */
    flag: (
      key: KeyFor<Draft, boolean>,
      icon: LucideIcon,
      label: string,
      labels: Record<'on' | 'off', string>,
    ): ChoiceField => ({
      control: 'choice',
      icon,
      label,
      options: optionsOf(labels),
      value: draft[key] ? 'on' : 'off',
      onChange: (value) => set(key, value === 'on'),
    }),

    /** One of the options, or the one called `none`, which stands first and removes the field. */
    optionalChoice: (
      key: keyof Draft,
      icon: LucideIcon,
      label: string,
      none: string,
      options: Option[],
    ): ChoiceField => ({
      control: 'choice',
      icon,
      label,
      options: [{ value: '', label: none }, ...options],
      value: String(draft[key] ?? ''),
      onChange: (value) => set(key, value || undefined),
    }),
  };
}

/** Saved entries to choose from, each called by its name; one that was saved without a name, by its id. */
export function byName(entries: readonly SavedEntry[], label = (name: string) => name): Option[] {
  return entries.map(({ id, name }) => ({ value: id, label: label(name || id) }));
}

/** An entry cannot point to itself. */
export function allBut<Entry extends SavedEntry>(self: SavedEntry, entries: readonly Entry[]): Entry[] {
  return entries.filter(({ id }) => id !== self.id);
}
