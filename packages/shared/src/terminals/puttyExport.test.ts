import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decodeRegistryExport, importPuttyReg, withUniqueId } from './puttyExport.ts';

const EXPORT = String.raw`Windows Registry Editor Version 5.00

[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\core%20switch]
"HostName"="replaced"

[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\console]
"HostName"="com"
"Protocol"="serial"

[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\no host]
"HostName"="  "

[hkey_current_user\software\simontatham\putty\sessions\100%]
"HostName"="db"
"Protocol"="SSH"
"PortNumber"="2200"
"Password"="secret"

[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\core%20switch]
"HostName"=" 10.0.0.1 "
"UserName"="CORP\\ada"
"PortNumber"=dword:000008ae
"PortNumber"=DWORD:00000001

[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\SshHostKeys]
"HostName"="of no session"
`.replaceAll('\n', '\r\n');

test('an export gives its SSH sessions in their first order', () => {
  const common = { authMethod: 'password', notes: 'Imported from PuTTY session' };
  assert.deepEqual(importPuttyReg(EXPORT), [
    {
      ...common,
      id: 'putty-core_switch',
      name: 'core switch',
      host: '10.0.0.1',
      port: 2222,
      username: 'CORP\\ada',
    },
    { ...common, id: 'putty-100_', name: '100%', host: 'db', port: 22, username: '', password: 'secret' },
  ]);
});

test('the name of a session keeps its umlauts', () => {
  for (const name of ['B%FCro%201', 'B%C3%BCro%201']) {
    const session = `[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\${name}]\n"HostName"="db"`;
    assert.equal(importPuttyReg(session)[0]?.name, 'Büro 1');
  }
});

test("a host's name may hold the user's", () => {
  const session = String.raw`[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\web]`;
  const addressOf = (values: string) => {
    const [{ host, username }] = importPuttyReg(`${session}\n${values}`);
    return `${username} ${host}`;
  };
  assert.equal(addressOf('"HostName"="root@web-01"'), 'root web-01');
  assert.equal(addressOf('"HostName"="root@web-01"\n"UserName"="ada"'), 'ada web-01');
});

test('a file is decoded by its byte-order mark, else as UTF-8 or in the western code page', () => {
  const littleEndian = () => Buffer.from(`\ufeff${EXPORT}`, 'utf16le');
  const files = [
    littleEndian(),
    littleEndian().swap16(),
    Buffer.from(`\ufeff${EXPORT}`),
    Buffer.from(EXPORT),
  ];
  for (const file of files) assert.equal(decodeRegistryExport(file), EXPORT);
  const user = '"UserName"="jürgen"';
  for (const encoding of ['utf8', 'latin1'] as const)
    assert.equal(decodeRegistryExport(Buffer.from(user, encoding)), user);
});

test('a taken id gets the first free number', () => {
  assert.equal(withUniqueId({ id: 'a' }, [{ id: 'b' }]).id, 'a');
  assert.equal(withUniqueId({ id: 'a' }, [{ id: 'a' }, { id: 'a-2' }]).id, 'a-3');
});
