/*
 * Renders templates with one shared set of values and compares the exact text, then checks the
 * error for an unclosed block and one line comparison.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { diffStrings } from './diffStrings.ts';
import { renderTemplate } from './renderTemplate.ts';

test('expressions, loops and conditions render', () => {
  // The names no, guest and user are absent, which exercises missing values; ten is text, so
  // comparing it with 10 crosses types.
  const values = { list: ['a', 'b'], obj: { b: 2, a: [1] }, zero: 0, ten: '10', fallback: 'x', yes: true };
  const cases: [string, string][] = [
    [
      "{{ user.name | default('guest') | upper }} {{ zero | default(80) }} {{ no | default('fallback') }}",
      'GUEST 0 x',
    ],
    [
      '{{ list }};{{ list | upper }};{{ list.length }};{{ obj }};{{ constructor }}',
      'a, b;A,B;2;{"b":2,"a":[1]};',
    ],
    [
      '{% for k,v in obj.items() %}{% for i in list %}{{ k }}{{ i }}{% endfor %}{%- endfor -%}{{ k }}',
      'babbaaab',
    ],
    ['{% if no %}A{% else %}E{% elif ten == 10 %}B{% endif %}', 'B'],
    ['{% if yes == true %}A{% endif %}{% if no %}{% for %}{% endif %}{% endif %}', ''],
    ['{% open {{ ten }} {{ open', '{% open 10 {{ open'],
  ];
  for (const [template, rendered] of cases) assert.equal(renderTemplate(template, values), rendered);
  assert.throws(() => renderTemplate('{% if a %}endif'), {
    message: 'Unbalanced {% if %}: missing {% endif %}',
  });
  // The final line break gives the second text an empty third line, hence the bare plus at the
  // end.
  assert.equal(diffStrings('a\nb', 'a\nc\n'), '  a\n- b\n+ c\n+ ');
});
