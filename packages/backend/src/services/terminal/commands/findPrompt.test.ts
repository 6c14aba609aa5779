import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findPrompt } from './findPrompt.ts';

test('what stands before a prompt is output, also when the prompt has changed', () => {
  const cases: [known: string, line: string, output: string | undefined][] = [
    ['/ # ', '{"status":"ok"}/ # ', '{"status":"ok"}'],
    ['/ # ', '1.2.3/srv/app # ', '1.2.3'],
    ['/ # ', '{"path":"/a/b"}/app # ', '{"path":"/a/b"}'],
    ['~ # ', '/usr/share # ', ''],
    // The first time that it was seen, an output stood before it.
    ['1.2.3/ # ', '/ # ', ''],
    ['[root@web01 etc]# ', 'out[root@web01 log]# ', 'out'],
    ['me@vm /w (main)# ', 'outme@vm /w (main) [1]# ', 'out'],
    ['12:31:59 $ ', 'out712:32:01 $ ', 'out7'],
    ['0 $ ', '127 $ ', ''],
    ['[19:28] / # ', '1.2.3[19:29] /usr/share # ', '1.2.3'],
    ['$ ', 'vm$ $ ', 'vm$ '],
    ['# ', 'root@vm:~# ', ''],
    ['vm:~# ', 'root@vm:~# ', ''],
    ['$ ', 'bash-5.2$ ', ''],
    ['vm:~ $ ', '3|vm:~ $ ', ''],
    ['# ', '{"to":"me@vm"}# ', '{"to":"me@vm"}'],
    ['sw1#', 'sw1(config)#', ''],
    ['<sw1>', '[sw1]', ''],
    ['me@vm:~$ ', '/ # ', undefined],
  ];
  for (const [known, line, output] of cases) {
    const found = findPrompt(line, known);
    assert.equal(found && line.slice(0, found.start), output, `${known} and ${line}`);
  }
});
