import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { type CommandPolicyHost, commandPolicyOptions } from './commandPolicyOptions.ts';
import { FileCommandPolicyStore } from './FileCommandPolicyStore.ts';

function createStore(t: TestContext, host: CommandPolicyHost = 'headless') {
  const directory = mkdtempSync(join(tmpdir(), 'command-policy-'));
  t.after(() => rmSync(directory, { recursive: true }));
  const options = commandPolicyOptions(host, directory);
  return { store: new FileCommandPolicyStore(options), directory, filePath: options.filePath };
}

const lists = (rules: Partial<CommandPolicyLists>): CommandPolicyLists => ({
  allowlist: [],
  denylist: [],
  asklist: [],
  ...rules,
});

test('the lists decide before the mode, and one command decides for its line', async (t) => {
  const { store } = createStore(t);
  await store.setLists({ allowlist: ['cd *', 'ls *'], denylist: ['rm -rf /'], asklist: ['git push*'] });
  const cases: [line: string, safe: string, standard: string, smart: string][] = [
    ['ls -la', 'allow', 'allow', 'allow'],
    ['cd /tmp && rm -rf /', 'deny', 'deny', 'deny'],
    ['git push origin main', 'ask', 'ask', 'ask'],
    ['cd src; make', 'deny', 'ask', 'allow'],
    ['rm -rf /tmp', 'deny', 'ask', 'allow'],
    ['  ', 'deny', 'ask', 'allow'],
    ['# only a comment', 'deny', 'ask', 'allow'],
    ['sudo ls', 'deny', 'ask', 'allow'],
  ];
  for (const [line, ...decisions] of cases) {
    assert.deepEqual(
      [
        await store.evaluate(line, 'safe'),
        await store.evaluate(line, 'standard'),
        await store.evaluate(line, 'smart'),
      ],
      decisions,
      line,
    );
  }
});

test('a ban meets what the shell would run, however it is written', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ denylist: ['rm *', 'chmod 777 *', 'export LD_PRELOAD*'] }));
  const banned = [
    'ls | rm x',
    'true & rm x',
    '(cd /; rm x)',
    'if ls; then { rm x; }; fi',
    'echo "$(rm x)"',
    'diff <(rm x) y',
    'A=`rm x`',
    `cat <<END\n$(rm x)\nEND`,
    'cat <<END\n`rm x`\nEND',
    'cat <<END | rm x\ntext\nEND',
    'cat <<END; rm x\ntext\nEND',
    'cat <<END\n  $(rm x)\nEND',
    `echo \${PWD#$(rm x)/}`,
    'rm > /dev/null -rf /',
    'A=1 rm x',
    'sudo -u root rm x',
    'sudo env A=1 nohup rm x',
    'ls | xargs -n 1 timeout -k 9 5s rm',
    `"rm" x`,
    String.raw`\rm x`,
    String.raw`$'\x72m' x`,
    'r\\\nm x',
    'chmod   777   /x',
    'export LD_PRELOAD=/x',
    '/bin/rm x',
    'sudo /bin/rm x',
    'time { rm x; }',
    'time ! rm x',
    '! ! rm x',
    'time if true; then rm x; fi',
    'time if rm x; then :; fi',
    'coproc rm x',
    'coproc named { rm x; }',
    'ls #\rrm x',
    'for i in 1; { rm x; }',
    '((ls); "rm" x)',
    '{fd}>x sudo /bin/rm x',
    'ssh -p 22 web rm -rf /',
    'sshpass -p a ssh web rm x',
    "ssh $options $host 'cd / && sudo rm x'",
    "ssh web 'bash -s' <<END\nls\nrm x\nEND",
    'docker exec -itu root web rm x',
    "docker -H a compose run --rm -e A=1 web sh -c 'ls; rm x'",
    'kubectl -n prod exec web-0 -c app -- rm x',
    "su - deploy -c 'rm x'",
    'sudo $options rm x',
    "watch -n 1 'rm x'",
    "tmux send-keys -t a 'rm x' Enter",
    "alias l='rm x'",
    'RM.exe x',
    'docker run --read-only image rm x',
    "docker run --entrypoint sh image -c 'rm x'",
    'docker run --entrypoint=rm image x',
    'kubectl debug node/a -it --image=b -- chroot /host rm x',
    'oc rsh web rm x',
    'crictl exec -it web rm x',
    'ip netns exec blue rm x',
    'pct exec 100 -- rm x',
    "PROMPT_COMMAND='rm x'",
    'systemd-run --wait rm x',
    'nsenter --target 1 --mount rm x',
    'docker compose run --remove-orphans web rm x',
    "ansible web -ba 'rm x'",
    "salt '*' cmd.run 'rm x'",
    "sg docker 'rm x'",
    'tsh ssh web rm x',
    'machinectl shell web /bin/rm x',
    'pdsh -w web[1-3] rm x',
    "(crontab -l; echo '*/5 * * * * rm x') | crontab -",
    "echo '@daily cd / && rm x' | sudo crontab -",
  ];
  for (const line of banned) assert.equal(await store.evaluate(line, 'smart'), 'deny', line);
  const harmless = [
    'Get-ChildItem | ForEach-Object { $_.Name }',
    `echo 'a; rm x'`,
    `cat <<'END'\n$(rm x)\nrm x\nEND`,
    'cat <<END\nrm x\nEND',
    'echo rm x # rm x',
    'command -v rm',
    'sudo -u rm ls',
    `cat <<'END'; ls\n  $(rm x)\nrm x\nEND`,
    "ssh web 'cat > clean.sh' <<'END'\nrm x\nEND",
    'ssh -t web docker rm a',
    'docker rm web && docker compose rm web',
    'find / -name rm -exec ls {} +',
    "bash -c 'grep rm x'",
    'eval "$(ssh-agent -s)"',
    '$JAVA_HOME/bin/java -version',
    'for host in a b; do ssh $host uptime; done',
    '[[ $name == *.@(jpg|png) ]] && ls',
  ];
  for (const line of harmless) assert.equal(await store.evaluate(line, 'smart'), 'allow', line);
  // The variable may hold options, and "web" be the host; nobody writes so many commands in one.
  const doubtful = [
    "ssh $options web 'rm x'",
    `docker ${'run '.repeat(1800)}`,
    `${'docker --debug a run b '.repeat(200)}ls`,
    `ls ${'"$('.repeat(500)}rm x${')"'.repeat(500)}`,
  ];
  for (const line of doubtful) assert.equal(await store.evaluate(line, 'smart'), 'ask', line);
});

test('a ban means the deed, however its options are written and whatever else does the same', async (t) => {
  const { store } = createStore(t);
  const cases: [ban: string, os: LineSystem | undefined, denied: string[], allowed: string[]][] = [
    [
      'rm -rf *',
      undefined,
      ['rm -fr x', 'rm -r -f x', 'rm x --force -vR', 'ls | xargs rm --recursive -f --', 'sudo rm -rfv x'],
      ['rm -r x', 'rm x', 'rm -f x', 'rm x; ls -rf', 'grep -rf x rm'],
    ],
    ['rm -rf /', undefined, ['rm -rf --no-preserve-root /', 'rm -fr /'], ['rm -rf /tmp', 'rm /']],
    ['rm -r *', 'windows', ['Remove-Item x -Recurse', 'ri x -r', 'rd -Rec x'], ['Remove-Item x -Force']],
    ['rm -rf *', 'windows', ['Remove-Item -Force -Path x -Recurse', 'rm x -r -fo'], ['rm x -r -Filter *.f']],
    ['rm -rf *', 'cmd', ['rd /s /q x', 'if exist x rmdir x /q /s'], ['rd x', 'del /q x']],
    ['Remove-Item -Recurse *', 'windows', ['rm x -r', 'gci | ri -fo -r'], ['Remove-Item x']],
    [
      'kubectl delete *',
      undefined,
      ['kubectl -n prod delete pod x', 'kubectl --context a --namespace=b delete pod x'],
      ['kubectl -n delete get pods', 'kubectl label node a b=delete', 'kubectl get pods -l delete'],
    ],
    ['kubectl -n prod *', undefined, ['kubectl delete pod x --namespace=prod'], ['kubectl -n test get pods']],
    [
      'git push --force*',
      undefined,
      ['git push origin a --force', 'git -C x push -f', 'git push --force-with-lease'],
      ['git push origin force', 'git push --follow-tags'],
    ],
    [
      'git rebase *',
      undefined,
      ['git -C x rebase a'],
      ['git --no-pager log rebase', 'git -c rebase.x=1 pull'],
    ],
    ['sudo -i *', undefined, ['sudo -u a -i'], ['sudo sed -i s/a/b/ x']],
    [
      'curl -X DELETE *',
      undefined,
      ['curl -s http://x -XDELETE', 'curl --request DELETE x'],
      ['curl -X GET x'],
    ],
    ['apt remove *', undefined, ['sudo apt-get -y remove x'], ['apt install remove']],
    [
      'systemctl stop *',
      undefined,
      ['systemctl --no-block stop x', 'service x stop'],
      ['systemctl status stop'],
    ],
    ['docker compose down', undefined, ['docker-compose -f a.yml down'], ['docker compose up down']],
    [
      'reboot *',
      undefined,
      ['systemctl reboot', 'shutdown -r now', 'init 6'],
      ['last reboot', 'shutdown now', 'shutdown -c', './reboot.sh'],
    ],
    ['shutdown *', undefined, ['reboot', 'poweroff', 'systemctl halt'], ['systemctl status']],
    ['reboot *', 'windows', ['Restart-Computer', 'shutdown /t 0 /r'], ['Stop-Computer']],
    ['Stop-Service *', 'windows', ['net stop x'], ['net start x']],
    ['rm *', undefined, ['find . -name x -delete', 'unlink x'], ['find . -name delete']],
  ];
  for (const [ban, os, denied, allowed] of cases) {
    await store.setLists(lists({ denylist: [ban] }));
    for (const line of denied)
      assert.equal(await store.evaluate(line, 'smart', os), 'deny', `${ban}: ${line}`);
    for (const line of allowed)
      assert.equal(await store.evaluate(line, 'smart', os), 'allow', `${ban}: ${line}`);
  }
});

test('what a program in another language starts is asked about where it is banned', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['awk *', 'python3 *'], denylist: ['rm *'] }));
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    [`python3 -c 'import os; os.system("rm x")'`, 'ask'],
    [`python3 -c "import subprocess as s; s.run(['sudo', 'rm', 'x']) # subprocess"`, 'ask'],
    ['python3 - <<E\nimport shutil\nshutil.rmtree("x")\nE', 'ask'],
    [`awk '{ system("rm " $1) }' x`, 'ask'],
    [`node -e 'require("child_process").spawn("rm", ["-r", "x"])'`, 'ask'],
    [`awk '/rm x/ { print "rm x" }' y`, 'allow'],
    [`python3 -c 'import json, sys; print(json.load(sys.stdin)["rm"])' < x`, 'allow'],
    ['python3 - <<E\nimport subprocess\nsubprocess.run(["df", "-h"])\nE', 'allow'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'smart'), decision, line);
});

test('a rule for what only starts others allows nothing that they do', async (t) => {
  const { store } = createStore(t);
  await store.setLists(
    lists({
      allowlist: [
        'awk *',
        'env *',
        'find *',
        'grep *',
        'ssh *',
        'time *',
        'time ls',
        'timeout *',
        'xargs *',
        'find /x -exec rm *',
      ],
    }),
  );
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['find . -name x | xargs -0 grep y', 'allow'],
    ['find . -exec grep x {} +', 'allow'],
    ['env | grep x; env A=1 timeout 5 grep x y', 'allow'],
    ["awk '{ print $1 }' x", 'allow'],
    ['find /x -exec rm {} +', 'allow'],
    ['ssh web rm x', 'allow'],
    ['find . -exec rm {} +', 'ask'],
    ['find . -delete', 'ask'],
    ['find . | xargs rm', 'ask'],
    ['env A=1 timeout 5 make', 'ask'],
    ['time make', 'ask'],
    ['time grep x y', 'allow'],
    ['time ls', 'allow'],
    [`awk '{ system("mv " $1) }' x`, 'ask'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'standard'), decision, line);
});

test('a rule that allows a command allows it in another namespace or directory, wherever that stands', async (t) => {
  const { store } = createStore(t);
  await store.setLists(
    lists({ allowlist: ['kubectl get *', 'git status *', 'git log *', 'systemctl status *', 'aws s3 ls *'] }),
  );
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['kubectl -n prod get pods', 'allow'],
    ['kubectl --context=a --namespace b get pods', 'allow'],
    ['git -C /srv/app status -s; git --no-pager log', 'allow'],
    ['systemctl --no-pager -l status nginx', 'allow'],
    ['aws --profile prod --region a s3 ls', 'allow'],
    ['kubectl -n get delete pod x', 'ask'],
    ['kubectl -n prod delete pod get', 'ask'],
    ["git -c alias.status='!make' status", 'ask'],
    ["git -C x -c core.pager='make' log", 'ask'],
    ['kubectl --kubeconfig x get pods', 'ask'],
    ['git -C', 'ask'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'standard'), decision, line);
});

test('a rule for an exact command allows no word more, not even from an expansion', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['rm -r build', 'git push', 'ls *'], denylist: ['git pull'] }));
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['rm -r build; git push', 'allow'],
    ['rm -r build $HOME', 'deny'],
    ['f=--force; git push $f', 'deny'],
    ['git push `cat options`', 'deny'],
    ['ls $HOME', 'allow'],
    ['git pull $f', 'deny'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'safe'), decision, line);
});

test('what runs nothing needs no rule, and what a function does stands in the line', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['ls *'] }));
  for (const line of [
    'ETX',
    'test -d x 2>/dev/null && ls x || exit 1',
    'while true; do [ -f x ] && break; ls; done; wait',
    'f() { ls "$1"; }; f /tmp',
    'set_up() { ls; }\nfunction show { set_up; }\nshow',
    'set -euo pipefail; cd /tmp; read -r a < x; sleep 1; mapfile -t b < y; pwd',
    'export A=b GIT_PAGER=cat; declare -a c=(1 2); local d; ls',
    'ls running-config | include hostname',
    'ls interfaces | i %LINK',
  ]) {
    assert.equal(await store.evaluate(line, 'safe'), 'allow', line);
  }
  for (const line of [
    'f() { make; }; f',
    'f; f() { ls; }',
    'true > x',
    'ls; ETX x',
    'export PATH=.; ls',
    'declare {PATH,x}=.; ls',
    'export $a; ls',
    "mapfile -t -C 'rm x' -c 1 a < b",
  ]) {
    assert.equal(await store.evaluate(line, 'safe'), 'deny', line);
  }
});

test('no line is in doubt where no rule forbids anything, and no plain arithmetic where one does', async (t) => {
  const { store } = createStore(t);
  const plain = [
    'sleep $((RANDOM % 3))',
    'for ((i=0;i<3;i++)); do ls; done',
    'total=$((total + s)); ls',
    'GIT_SHA=$(git rev-parse --short HEAD); docker build --build-arg SHA=$GIT_SHA .',
    'PYTHONPATH=$PWD/lib pytest',
    `code=$?; git commit -m 'Quote $(date) [again] (see below)'; exit $code`,
    `echo "\${!name}"`,
    'ls )',
  ];
  const doubtful = [
    "a='b[$(rm x)]'; ls $((a))",
    'echo ls >> ~/.bashrc',
    '=rm x',
    'ls \x15',
    'fc -s touch',
    'r',
  ];
  const judgeAll = (lines: string[]) => Promise.all(lines.map((line) => store.evaluate(line, 'smart')));
  assert.deepEqual(new Set(await judgeAll([...plain, ...doubtful])), new Set(['allow']));
  await store.setLists(lists({ denylist: ['rm *'] }));
  assert.deepEqual(new Set(await judgeAll(plain)), new Set(['allow']));
  assert.deepEqual(new Set(await judgeAll(doubtful)), new Set(['ask']));
});

test('a rule can name the command "[", and "*" covers a variable that decides what runs', async (t) => {
  const { store } = createStore(t);
  const line = '[ -f x ] && PATH=/var/log';
  await store.setLists(lists({ allowlist: ['[ *'] }));
  assert.deepEqual(
    [await store.evaluate('[ -f x ]', 'safe'), await store.evaluate(line, 'safe')],
    ['allow', 'deny'],
  );
  await store.setLists(lists({ allowlist: ['*'], denylist: ['rm *'] }));
  assert.equal(await store.evaluate(line, 'safe'), 'allow');
});

test('a ban may name several commands or a redirection, and differ in blanks and quotes', async (t) => {
  const { store } = createStore(t);
  await store.setLists(
    lists({ denylist: ['curl * | sh *', ' rm  -rf *', 'rm "/my data*'], asklist: ['*>/etc/*'] }),
  );
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['cd /tmp && curl -s x 2>&1|sh', 'deny'],
    ["ssh web 'curl x |  sh -s a'", 'deny'],
    ['rm -rf x', 'deny'],
    ["rm '/my data/x'", 'deny'],
    [String.raw`rm /my\ data/x`, 'deny'],
    ['(echo a; ls) > /etc/a', 'ask'],
    ['curl x | sudo -E /bin/bash -', 'deny'],
    ['/bin/bash -c "$(curl -fsSL x)"', 'deny'],
    ['sudo bash <(curl x)', 'deny'],
    ['curl x | grep sh', 'allow'],
    ['curl x | xargs sh -c ls', 'allow'],
    ['bash x.sh "$(curl x)"', 'allow'],
    ['curl x; sh', 'allow'],
    ['ls /etc/a > b', 'allow'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'smart'), decision, line);
});

test('a ban that names no program meets every text of the line', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ denylist: ['*DROP TABLE*'], asklist: ['*rm -rf *'] }));
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['psql -c "DROP TABLE users"', 'deny'],
    ["psql <<'SQL'\nBEGIN;\nDROP TABLE users;\nSQL", 'deny'],
    ['psql <<< "DROP  TABLE users"', 'deny'],
    ["python3 - <<E\nimport os; os.system('rm -rf /x')\nE", 'ask'],
    ['psql -c "SELECT * FROM users"', 'allow'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'smart'), decision, line);
});

test('who may echo may not write the rules, nor what new shells run', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['echo *', 'cd *', 'cat *', 'local *'] }));
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['echo x > ~/.config/Tovrel/command-policy.json', 'deny'],
    ['cd ~/.config/Tovrel && echo x >command-policy.json', 'deny'],
    ['echo x >> "$HOME/Library/Application Support/Tovrel/mcp.json"', 'deny'],
    ['echo x &>> ~/.bashrc', 'deny'],
    ['echo x >& ~/.bashrc', 'deny'],
    ['f=~/.bashrc; echo x >> "$f"', 'deny'],
    ['for f in ~/.bashrc ~/.zshrc; do echo x >> $f; done', 'deny'],
    ['add() { local f=~/.bashrc; echo x >> "$f"; }; add', 'deny'],
    ['echo x >> ~/.bashr[c]', 'deny'],
    ['echo x > ~/.bashrc.d/a', 'deny'],
    ['echo x > ~/.inputrc', 'deny'],
    ['echo x >> .git/config', 'deny'],
    ['echo x > app.git/hooks/update', 'deny'],
    ['echo x >> ~/.kube/config', 'deny'],
    ['echo x >> "$HOME/.ssh/authorized_keys"', 'deny'],
    ['cd ~/.ssh; echo x >> authorized_keys', 'deny'],
    ['keys=~/.ssh/authorized_keys; echo x >> "$keys"', 'deny'],
    ['from=~/.ssh/config; to=hosts; cat $from > "$to"', 'allow'],
    ['for f in /etc/cron.d/*; do cat "$f" > "$to/$(echo "$f")"; done', 'allow'],
    ['echo x > /var/spool/cron/crontabs/root', 'deny'],
    ['echo x > /etc/cron.d/backup', 'deny'],
    ['echo x > files/etc/cron.d/backup', 'allow'],
    ['echo x > .github/config', 'allow'],
    ['echo x > .gitignore', 'allow'],
    ['for f in a b; do echo x >> "$f"; done', 'allow'],
    ['for f in ~/.bashrc; do cat "$f" > "$f.copy"; done', 'allow'],
    ['cat < ~/.config/Tovrel/mcp.json', 'allow'],
    ['echo x > ~/.config/Tovrel/memory.md', 'allow'],
    ['echo x > .vscode/settings.json', 'allow'],
  ];
  for (const [line, decision] of cases) assert.equal(await store.evaluate(line, 'safe'), decision, line);
});

test('who may call any address may not change the rules by a request to the own port, but look whether it is open', async (t) => {
  const { store } = createStore(t);
  store.setOwnPort(() => 4711);
  await store.setLists(
    lists({
      allowlist: [
        ...['curl *', 'echo *', 'grep *', 'lsof *', 'ss *', 'timeout *', 'Invoke-RestMethod *'],
        'wget --post-data=x localhost:4711/api/v1/rpc',
      ],
    }),
  );
  const rpc = 'localhost:4711/api/v1/rpc';
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    [`curl -s ${rpc} -d '{"method": "settings:set"}'`, 'deny'],
    [`timeout 5 curl -sXPOST http://127.0.0.1:4711/api/v1/rpc`, 'deny'],
    [`curl -fsSLd @x ${rpc}`, 'deny'],
    [`echo ${rpc} | xargs curl --json '{}'`, 'deny'],
    ["echo 'POST /api/v1/rpc' > /dev/tcp/localhost/4711", 'deny'],
    ['echo > /dev/tcp/localhost/4711', 'allow'],
    [`wget --post-data=x ${rpc}`, 'allow'],
    ['curl -s -X GET localhost:4711/api/v1/health; curl -sXGET localhost:4711', 'allow'],
    ["curl -s -o /dev/null -w '%{http_code}' localhost:4711", 'allow'],
    ['ss -tln | grep 4711; lsof -iTCP:4711', 'allow'],
    ['curl -d x localhost:17888/api/v1/rpc', 'allow'],
  ];
  for (const [line, decision] of cases) {
    assert.equal(await store.evaluate(line, 'safe'), decision, line);
    assert.equal(await store.evaluate(line, 'smart'), 'allow', line);
  }
  const post = 'Invoke-RestMethod -Method Post http://localhost:4711/api/v1/rpc';
  assert.equal(await store.evaluate(post, 'safe', 'windows'), 'deny');
});

test('a variable that decides what runs needs a rule of its own, whichever way it gets its value', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['ls *', 'read *', 'printf *', 'export *', 'PYTHONPATH=*'] }));
  for (const line of [
    'dir=/var/log; [[ -d $dir ]] && ls $dir',
    'N=5 LC_ALL=C ls',
    'while IFS= read -r line; do ls "$line"; done',
    'GIT_PAGER=cat AWS_PAGER="" PYTHONUNBUFFERED=1 ls',
    'PYTHONPATH=. ls',
    'export PATH=$PATH:/opt/bin',
  ]) {
    assert.equal(await store.evaluate(line, 'safe'), 'allow', line);
  }
  for (const line of [
    'PATH=. ls',
    'PATH= ls',
    'LD_PRELOAD=./x ls',
    'path=(.); ls',
    'GIT_PAGER=x; ls',
    'GIT_CONFIG_GLOBAL=1 ls',
    'for GIT_PAGER in x; do ls; done',
    'read -r PATH <<< .; ls',
    'printf -v GIT_PAGER x; ls',
    `ls \${GIT_PAGER:=x}`,
    "export PROMPT_COMMAND='ls'",
    'dir=/var/log',
  ]) {
    assert.equal(await store.evaluate(line, 'safe'), 'deny', line);
  }
});

test('in PowerShell a ban meets a command in any spelling, and a rule allows it beside values', async (t) => {
  const { store } = createStore(t);
  await store.setLists(
    lists({
      allowlist: ['Get-ChildItem *', 'ForEach-Object *', 'dir *', 'C:\\Program Files\\Git\\git.exe status *'],
      denylist: [
        'Remove-Item C:\\data*',
        'Remove-Item "C:\\My Data*',
        'Stop-Service web,db',
        'wipe *',
        'Remove-Item *-Recurse*',
        'Stop-Process * -Force',
        'Format-Volume -FileSystem *',
      ],
    }),
  );
  const cases: [line: string, safe: CommandPolicyDecision, smart: CommandPolicyDecision][] = [
    ['Get-ChildItem C:\\logs | ForEach-Object Name; dir', 'allow', 'allow'],
    ['get-childitem', 'allow', 'allow'],
    ['Get-ChildItem | ForEach-Object { $_.Name -match "wipe x" }', 'allow', 'allow'],
    ['$files = dir; if ($files) { (dir).Count } else { $env:TEMP }', 'allow', 'allow'],
    ['dir `\n  C:\\logs 2>&1 # all of them', 'allow', 'allow'],
    ['& "C:\\Program Files\\Git\\git.exe" status -s', 'allow', 'allow'],
    ['exit', 'allow', 'allow'],
    ['gci | % { [math]::Round($_.Length / 1MB); $_.Name.ToLower() }', 'allow', 'allow'],
    ['gci (dir).Name.Substring(1)', 'allow', 'allow'],
    ['gci (dir).Name.Substring((wipe x))', 'deny', 'deny'],
    ['Get-ChildItem | ForEach-Object { $_.Delete() }', 'deny', 'allow'],
    ['"text" > x', 'deny', 'allow'],
    ['$env:PATH = "."; dir', 'deny', 'allow'],
    ["dir 'x", 'deny', 'allow'],
    ['dir <# wipe x', 'deny', 'ask'],
    ['dir & format x', 'deny', 'allow'],
    ['Remove-Item "C:\\data\\x"', 'deny', 'deny'],
    ['rm C:/data/x', 'deny', 'deny'],
    ['Remove-Item -Path C:\\data\\x', 'deny', 'deny'],
    ['Remove-Item -Force C:\\data\\x', 'deny', 'deny'],
    ['Remove-Item -ErrorAction Ignore -Force -LiteralPath C:\\data\\x', 'deny', 'deny'],
    ["ri 'C:\\My Data\\x'", 'deny', 'deny'],
    ['rm x -r -fo', 'deny', 'deny'],
    ['kill 1 -f', 'deny', 'deny'],
    ['dir | rm -r:$true', 'deny', 'deny'],
    ['rm -Path:x,C:\\data\\x', 'deny', 'deny'],
    ['Remove-Item (Join-Path C:\\x y) -Recurse', 'deny', 'deny'],
    ['Remove-Item x `\n  -Recurse', 'deny', 'deny'],
    ['Stop-Service "web", "db"', 'deny', 'deny'],
    ['Stop-Service web,\n  db', 'deny', 'deny'],
    ['& "/opt/my tools/wipe" all', 'deny', 'deny'],
    ['dir "$(wipe x)" (wipe x)', 'deny', 'deny'],
    ['$x = @{ a = wipe y }', 'deny', 'deny'],
    ['dir | % { return wipe $_ }', 'deny', 'deny'],
    ['cmd /c "dir & wipe x"', 'deny', 'deny'],
    ['powershell -NoProfile "dir; wipe x"', 'deny', 'deny'],
    ['pwsh -enc dwBpAHAAZQAgAHgA', 'deny', 'deny'],
    ['Set-Alias -Name a -Value wipe; a x', 'deny', 'deny'],
    ['Start-Process -WindowStyle Hidden -FilePath wipe.exe', 'deny', 'deny'],
    ["Start-Process pwsh -Verb RunAs -ArgumentList '-c wipe x'", 'deny', 'deny'],
    ['wsl -d Debian wipe x', 'deny', 'deny'],
    ['& $command x', 'deny', 'ask'],
    ['iex $command', 'deny', 'ask'],
    ['dir >> $HOME\\Microsoft.PowerShell_profile.ps1', 'deny', 'ask'],
  ];
  for (const [line, ...decisions] of cases) {
    const judged = [
      await store.evaluate(line, 'safe', 'windows'),
      await store.evaluate(line, 'smart', 'windows'),
    ];
    assert.deepEqual(judged, decisions, line);
  }
});

test('the older shell of Windows knows double quotes and carets only', async (t) => {
  const { store } = createStore(t);
  await store.setLists(lists({ allowlist: ['dir *', 'find *'], denylist: ['Remove-Item *'] }));
  const profile = 'dir >>"%USERPROFILE%\\My Documents\\WindowsPowerShell\\profile.ps1"';
  assert.equal(await store.evaluate(profile, 'safe', 'cmd'), 'deny');
  assert.equal(await store.evaluate(profile, 'smart', 'cmd'), 'ask');
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ['dir "C:\\a & del b" 2>&1 | find "x"', 'allow'],
    ["dir 'a & del x'", 'deny'],
    ['>nul del/q x', 'deny'],
    ['d^el x', 'deny'],
    ['for %f in (a b) do @del %f', 'deny'],
    ['if errorlevel 1 del x', 'deny'],
    ['if "%a%"=="b c" if %n% NEQ 0 del x', 'deny'],
    ['if /i %a% == b del x', 'deny'],
    ['if "%a%"=="" del x', 'deny'],
    ['if (%1)==() (dir) else del x', 'deny'],
    ['if exist "C:\\a (x86)" (dir "C:\\a (x86)") else (dir)', 'allow'],
    ['for /f %i in (\'dir /b ^| find "a"\') do @dir %i', 'allow'],
    ["for /f %i in ('del x') do dir %i", 'deny'],
    ['dir C:\\x (OI)(CI)R', 'allow'],
    ['de^\nl x', 'deny'],
    ['cd C:\\x && dir', 'allow'],
    ['start /wait /d C:\\x cmd /c del x', 'deny'],
    ['psexec \\\\host cmd /c del x', 'deny'],
    ['schtasks /create /tn a /tr "del x"', 'deny'],
    ['runas /user:a "cmd /c del x"', 'deny'],
    ['winrs -r:web del x', 'deny'],
    ['wmic process call create "del x"', 'deny'],
  ];
  for (const [line, decision] of cases) {
    assert.equal(await store.evaluate(line, 'safe', 'cmd'), decision, line);
    assert.equal(await store.evaluate(line, 'smart', 'cmd'), decision, line);
  }
});

test('an exact rule covers every use of a command on the headless server only', async (t) => {
  const rules = lists({ allowlist: ['ls', 'git status*'] });
  const decisions: Record<CommandPolicyHost, CommandPolicyDecision[]> = { headless: [], desktop: [] };
  for (const host of ['headless', 'desktop'] as const) {
    const { store } = createStore(t, host);
    await store.setLists(rules);
    for (const line of ['ls', 'ls -la', 'git status -s']) {
      decisions[host].push(await store.evaluate(line, 'safe'));
    }
  }
  assert.deepEqual(decisions, { headless: ['allow', 'allow', 'allow'], desktop: ['allow', 'deny', 'allow'] });
});

test('changes keep what else the file holds, and changes at the same time all count', async (t) => {
  const { store, filePath } = createStore(t, 'desktop');
  writeFileSync(filePath, JSON.stringify({ mine: [1], allowlist: ['b', 'b'] }));
  await Promise.all(['  c  ', 'a', 'c'].map((rule) => store.addRule('denylist', rule)));
  await store.deleteRule('denylist', 'a ');
  const { __syntax_note, ...content } = JSON.parse(readFileSync(filePath, 'utf8'));
  assert.deepEqual(content, { ...lists({ allowlist: ['b', 'b'], denylist: ['c'] }), mine: [1] });
  assert.match(__syntax_note, /^Wildcard rules/);
});

test('a broken file lifts no ban and is kept when a rule changes', async (t) => {
  const { store, directory, filePath } = createStore(t);
  const warn = t.mock.method(console, 'warn', () => {});
  await store.setLists(lists({ denylist: ['rm *'] }));
  writeFileSync(filePath, '{"denylist": ["rm *", }');
  assert.equal(await store.evaluate('rm x', 'smart'), 'deny');
  assert.equal(await store.evaluate('ls', 'smart'), 'allow');
  assert.equal(warn.mock.callCount(), 1);

  for (const [slip, reason] of [
    ['{"denylist": "rm *"}', '"denylist" is no list.'],
    ['{"denyList": ["rm *"]}', '"denyList" must be written "denylist".'],
  ] as const) {
    writeFileSync(filePath, slip);
    assert.equal(await store.evaluate('rm x', 'smart'), 'deny');
    assert.equal(store.file.unreadable?.reason, reason);
  }

  const restarted = new FileCommandPolicyStore(commandPolicyOptions('headless', directory));
  for (const broken of ['', '{"denylist": ["rm *", }']) {
    writeFileSync(filePath, broken);
    assert.equal(await restarted.evaluate('ls', 'smart'), 'ask');
    assert.equal(await restarted.evaluate('ls', 'safe'), 'deny');
  }
  await assert.rejects(restarted.addRule('allowlist', 'ls *'), /cannot be read\. Repair/);

  assert.deepEqual(await store.addRule('asklist', 'mv *'), lists({ denylist: ['rm *'], asklist: ['mv *'] }));
  const kept = readdirSync(directory).filter((name) => name.includes('.corrupt-'));
  assert.deepEqual(
    kept.map((name) => readFileSync(join(directory, name), 'utf8')),
    ['{"denylist": ["rm *", }'],
  );
});

test('no file means no rules, also where none can be created', async () => {
  // Nobody can write there, as on a full disk.
  const store = new FileCommandPolicyStore(commandPolicyOptions('headless', '/sys/full'));
  assert.equal(await store.evaluate('ls', 'smart'), 'allow');
  assert.equal(store.file.unreadable, undefined);
  await assert.rejects(store.addRule('denylist', 'rm *'), /mkdir '\/sys\/full'/);
});

test('a file out of reach leaves every command to the user', async (t) => {
  const { store, filePath } = createStore(t);
  t.mock.method(console, 'warn', () => {});
  store.file.ensure();
  const elsewhere = new FileCommandPolicyStore(
    commandPolicyOptions('headless', join(filePath, 'no directory')),
  );
  assert.equal(await elsewhere.evaluate('df -h', 'smart'), 'ask');
});
