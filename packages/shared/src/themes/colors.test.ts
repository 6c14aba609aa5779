/*
 * Pins the colour functions to worked values, among them texts that they cannot read as hex.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { luminance, rgbToHex, shade, withAlpha } from './colors.ts';

test('luminance follows WCAG, and is one half for what is no hex colour', () => {
  const cases = {
    '#0d0d0f': 0.0041,
    '#ffffff': 1,
    '#71717a': 0.1673,
    '#abc': 0.4845,
    red: 0.5,
    '#ffffff80': 0.5,
    '#12345g': 0.5,
  };
  // Four decimals as text keep floating-point noise from failing a case.
  for (const [color, expected] of Object.entries(cases))
    assert.equal(luminance(color).toFixed(4), expected.toFixed(4), color);
});

test('colour arithmetic rounds halves up, clamps, and hands back what it cannot read', () => {
  // Halfway to black, 0x71 is 113 and becomes 56.5, which rounds to 57, or 0x39.
  assert.equal(shade('#f87171', -0.5), '#7c3939');
  assert.equal(shade('#f87171', 0.5), '#fcb8b8');
  assert.equal(shade('#ABC', 0), '#aabbcc');
  assert.equal(shade('#ffffff80', 0.5), '#ffffff80');
  assert.equal(rgbToHex(300, -5, 127.5), '#ff0080');
  assert.equal(withAlpha('#fff', 0.4), 'rgba(255, 255, 255, 0.4)');
  // 'fff' has valid digits, but withAlpha requires the "#".
  for (const color of ['rgb(1, 2, 3)', 'fff', '#12345']) assert.equal(withAlpha(color, 0.4), color);
});
