/*
 * Runs each command through both tables, the one that demands a probe and the one that asks for
 * review, as they overlap but differ.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchGatedMutation } from './gatedMutations.ts';
import { matchReviewVerb } from './reviewVerbs.ts';

test('risky commands are found as whole words, the first row first', () => {
  // The first case names `Format-Volume` first, yet `Add-Computer` wins: the order of rows
  // decides, not the position in the command. A `-Force` on the next line does not count towards
  // `Remove-Item`.
  const cases: [command: string, gate: string | undefined, verb: string | undefined][] = [
    ['Format-Volume E; add-computer -DomainName x', 'Add-Computer', 'Add-Computer'],
    ['MyAdd-Computer', undefined, undefined],
    ['djoin.exe  /provision /domain x', 'djoin-provision', 'djoin'],
    ['djoin /requestODJ', undefined, 'djoin'],
    ['remove-item x -Recurse', undefined, 'Remove-Item -Recurse'],
    ['Remove-Item x\nGet-Item y -Force', undefined, undefined],
    ['aws ec2 authorize-security-group-ingress', 'sg-ingress', 'authorize-security-group-ingress'],
  ];
  for (const [command, gate, verb] of cases) {
    assert.equal(matchGatedMutation(command)?.id, gate, command);
    assert.equal(matchReviewVerb(command), verb, command);
  }
});
