import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isStatementOpen } from './openStatement.ts';

test('only the prompts of SQL clients within a statement are taken for such', () => {
  const cases: [typedAt: string, now: string, isOpen: boolean][] = [
    ['shop=# ', 'shop-# ', true],
    ['shop=*> ', "shop'*> ", true],
    ['shop-# ', 'shop(# ', true],
    ['shop=# ', 'shop=*# ', false],
    ['MariaDB [shop]> ', '    -> ', true],
    ['MariaDB [shop]> ', 'MariaDB [mail]> ', false],
    ['sqlite> ', "'  ...> ", true],
    ['sqlite> ', '(x1...> ', true],
    ['sqlite> ', '/* ...> ', true],
    ['me@db-1:~$ ', 'shop=# ', false],
    ['root@web:~# ', 'root@web:/srv# ', false],
  ];
  for (const [typedAt, now, isOpen] of cases)
    assert.equal(isStatementOpen(typedAt, now), isOpen, `${typedAt}${now}`);
});
