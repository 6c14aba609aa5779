import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyDecision, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import { SAME_COMMANDS } from '../command-lines/programs.ts';
import { judgeLine } from './judgeLine.ts';

function judge(line: string, lists: Partial<CommandPolicyLists>, os?: LineSystem): CommandPolicyDecision {
  const rules = { allowlist: [], denylist: [], asklist: [], ...lists };
  const fallback = rules.allowlist.length > 0 ? 'ask' : 'allow';
  return judgeLine(line, { ...rules, fallback, nameCoversArguments: false, os });
}

test('a ban holds behind any option, on every command that does the same, and asks about what a pipe hands over', () => {
  const cases: [ban: string, decision: CommandPolicyDecision, lines: string[], os?: LineSystem][] = [
    ['systemctl reboot', 'deny', ['systemctl reboot', 'reboot', 'shutdown -r now', 'sudo init 6']],
    ['systemctl reboot', 'allow', ['shutdown -c', 'systemctl status reboot.target', 'last reboot']],
    ['service nginx stop', 'deny', ['systemctl stop nginx', 'systemctl --no-block stop nginx.service']],
    ['systemctl stop nginx', 'deny', ['systemctl stop nginx.service', 'sudo service nginx stop']],
    ['systemctl stop nginx', 'allow', ['systemctl stop nginx-exporter', 'service nginx status']],
    [
      'redis-cli flushall*',
      'deny',
      ['redis-cli -h cache1 flushall', 'redis-cli --tls -h a -n 2 flushall async'],
    ],
    ['redis-cli flushall*', 'allow', ['redis-cli -h cache1 get flushall', 'redis-cli -h cache1 info']],
    ['redis-cli flushall*', 'ask', ['echo flushall | sudo redis-cli -h cache1', 'redis-cli <<< flushall']],
    ['virsh destroy *', 'deny', ['virsh -c qemu:///system destroy a']],
    ['restic forget *', 'deny', ['restic -r /srv/backup forget --keep-last 3']],
    ['make clean', 'deny', ['make -C /srv/app clean', 'make -j clean']],
    ['make clean', 'allow', ['make -C clean all', 'make -C /srv/app']],
    [
      'kubectl delete *',
      'deny',
      ['kubectl --server https://a delete pod x', 'K="kubectl -n a"; $K delete pod x'],
    ],
    ['kubectl delete *', 'deny', ['kubectl delete pod x', 'kubectl --context prod delete pod x'], 'windows'],
    ['kubectl delete pods *', 'deny', ['kubectl delete -A pods --all'], 'windows'],
    ['kubectl delete --all *', 'deny', ['kubectl delete pods -A --all'], 'cmd'],
    ['docker run --privileged *', 'allow', ['docker run -p 80:80 nginx'], 'windows'],
    ['rm *', 'deny', ['docker-compose exec -e A=1 web rm x', 'wsl systemd-run -t rm x'], 'windows'],
    ['Restart-Service -Force *', 'deny', ['Restart-Service nginx -Fo'], 'windows'],
    ['git push --force*', 'deny', ['git push origin --force', 'git -C C:\\app push -f'], 'windows'],
    ['git checkout -- *', 'deny', ['git checkout -- src/a']],
    ['git checkout -- *', 'allow', ['git checkout main']],
    ['sed -i *', 'deny', ['sed -i.bak s/a/b/ x', 'sed -E --in-place=.bak s/a/b/ x']],
    ['perl -pi *', 'deny', ["perl -i.bak -pe 's/a/b/' x"]],
    ['kubectl delete --all *', 'deny', ['kubectl delete pods --all=true']],
    ['ansible-playbook -i prod *', 'deny', ['ansible-playbook site.yml -i prod']],
    ['rm *', 'deny', ['ssh winhost "cmd /c rd /s x"']],
    ['mysql -h prod*', 'deny', ['mysql --host=prod1 shop', 'mysql shop -h prod1']],
    ['Remove-Item C:\\keep*', 'deny', ['rm -Recurse C:\\keep\\a', 'Remove-Item C:\\a,C:\\keep'], 'windows'],
    ['Remove-Item C:\\keep*', 'ask', ['Get-ChildItem C:\\keep | ? Length -gt 5 | Remove-Item'], 'windows'],
    ['Remove-Item C:\\keep*', 'allow', ['gci C:\\keep | select Name; rm C:\\a', 'gci C:\\a | rm'], 'windows'],
    ['Stop-Service nginx*', 'ask', ['Get-Service nginx | Stop-Service'], 'windows'],
    ['rm */data*', 'deny', ['rm /data/x', 'find /data -mtime +3 -delete']],
    [
      'rm */data*',
      'ask',
      ['find /srv /data -name x -exec rm {} +', 'ls -t /data/*.log | tail -n 3 | xargs rm -f'],
    ],
    ['rm */data*', 'ask', ["find /data | xargs -I{} sh -c 'rm {}'"]],
    [
      'rm */data*',
      'allow',
      ['find /srv -exec rm {} +', 'find /data | xargs ls', 'ls /data; ls /srv | xargs rm'],
    ],
    [
      'curl * | sh *',
      'deny',
      [
        'curl -fsSL a | sudo sh',
        'curl a | ssh web',
        'curl a | ssh web sudo bash',
        "curl a | tee b | ssh web 'cd /tmp && bash -s'",
        'curl a | gcloud compute ssh web --command bash',
      ],
    ],
    [
      'curl * | sh *',
      'allow',
      ['curl -fsSL a | sha256sum', "curl a | ssh web 'cat > b.sh'", 'curl a | ssh web grep bash'],
    ],
    ['kubectl delete namespace *', 'deny', ['kubectl -n a delete ns prod', 'kubectl delete ns/prod']],
    ['kubectl delete namespace *', 'allow', ['kubectl get ns', 'kubectl delete pod ns']],
    [
      'terraform destroy *',
      'deny',
      ['terraform -chdir=a apply -auto-approve -destroy', 'terraform apply -destroy'],
    ],
    ['npm install *', 'deny', ['npm i', 'npm --prefix a i', 'npm i x']],
    ['npm install', 'allow', ['npm i x', 'npm init', 'npm']],
    ['terraform destroy *', 'allow', ['terraform apply -auto-approve', 'terraform plan -destroy']],
    ['Stop-Process *', 'deny', ['taskkill /F /IM nginx.exe'], 'windows'],
    ['Stop-Process -Name nginx*', 'deny', ['taskkill /F /IM nginx.exe'], 'cmd'],
    ['Stop-Process *', 'allow', ['tasklist /v'], 'cmd'],
    ['shutdown /s *', 'allow', ['shutdown /a', 'shutdown /r /t 0'], 'windows'],
    ['pip install *', 'deny', ['sudo -H python -m pip install --user a']],
    ['pip install *', 'allow', ['python -m pip list', 'python -m venv install']],
    ['rm *', 'allow', ['fc a.txt b.txt'], 'cmd'],
    ['rm *', 'allow', ['fc a.txt b.txt'], 'windows'],
    ['rm *', 'ask', ['Invoke-History 5', 'r'], 'windows'],
  ];
  for (const [ban, decision, lines, os] of cases)
    for (const line of lines) assert.equal(judge(line, { denylist: [ban] }, os), decision, `${ban}: ${line}`);
});

test('a ban holds behind each option of what starts the command, and concerns none of their values', () => {
  const cases: [decision: CommandPolicyDecision, lines: string[]][] = [
    [
      'deny',
      [
        'gcloud compute ssh --zone z vm --project p --command "sudo rm -rf /x"',
        'gcloud compute ssh --plain vm --project p -- rm x',
        'start-stop-daemon --start --pidfile F --exec /bin/rm -- x',
        'caffeinate -t 5 rm x',
        'xvfb-run -a -n 5 -s "-screen 0 1024x768x24" rm x',
        'setpriv --reuid 5 --regid 5 --clear-groups rm x',
        'chrt -T 1000 -P 2000 -d 0 rm x',
        'setarch -R rm x',
        'setarch i686 -R rm x',
        'lxc exec -n web -- rm x',
        'lxc shell web -- bash -c "rm -rf /x"',
        'arch-chroot -u me /mnt rm x',
        'clush --user root -w web rm x',
        'machinectl --uid 0 shell web /bin/rm x',
        'parallel --delay 5 --joblog F rm ::: x',
        'perf stat -r 5 -x , rm x',
        'screen -L -Logfile F -dmS a rm x',
        'systemd-run --on-active 5 --timer-property A=1 rm x',
        "tmux split-window -h -l 20 'rm x'",
        'strace -f --output F rm x',
        'env --argv0 a rm x',
        'watch --equexit 5 rm x',
        'mosh --ssh "ssh -p 22" web rm x',
      ],
    ],
    [
      'ask',
      [
        `python3 -W ignore -c 'os.system("rm x")'`,
        `python3 -W ignore <<'E'\nos.system("rm x")\nE`,
        `echo 'os.system("rm x")' > a.py; python3 -W ignore a.py`,
        `perl -I lib -e 'system("rm x")'`,
        `ruby -r json -e 'system("rm x")'`,
      ],
    ],
    [
      'allow',
      [
        'gcloud compute ssh vm --zone z --project rm --command "ls rm"',
        'start-stop-daemon --stop --name rm',
        'xvfb-run -a -s "-screen 0 1024x768x24" npm run rm',
        'taskset -pc 0 5',
        'ip -br -4 addr show',
        'clush -w web -b uptime',
        'parallel --bar -j 4 gzip ::: rm',
        'perf record -F 99 -p 5 -g -- sleep 10',
        'tmux new-session -d -s rm -c /srv make',
        'systemd-run --on-active 5 --unit rm systemctl restart a',
        'python3 -u a.py rm x',
        'python3 -W ignore -m pytest -k rm',
        "perl -lane 'print $F[0]' rm",
        // A flag takes no word, neither the name of the program nor what may be any name.
        'strace -f docker rm x',
        'strace -c ls *.txt',
        'caffeinate -i docker rm x',
        'taskset -c 0-3 gzip *.log',
        'parallel --bar docker rm ::: a b',
        "find . -name '*.log' | parallel -k gzip {}",
        'tmux split-window -h less $LOG',
        'systemd-run --scope docker rm x',
        'gcloud compute ssh --tunnel-through-iap vm -- docker rm x',
        'clush -w web -b docker rm x',
        'pssh -h hosts -i docker rm x',
        'xvfb-run -a ./a.sh $x',
        'perf stat -d docker rm x',
        'setarch $(uname -m) -R ./a.out',
        `curl -d '{"command": "rm x"}' a | python3 -m json.tool`,
      ],
    ],
  ];
  for (const [decision, lines] of cases)
    for (const line of lines) assert.equal(judge(line, { denylist: ['rm *'] }), decision, line);
});

test('in a tab of Windows "timeout" only waits, but where it starts a command', () => {
  for (const os of ['windows', 'cmd'] as const) {
    const lists = { allowlist: ['timeout *'] };
    assert.equal(judge('timeout /t 5 /nobreak', lists, os), 'allow', os);
    assert.equal(judge('timeout 5 /bin/rm x', lists, os), 'ask', os);
  }
});

test('in a tab of Windows programs of Unix may still join their letters and begin a path with a slash', () => {
  const cases: [ban: string, decision: CommandPolicyDecision, lines: string[]][] = [
    [
      'rm *',
      'deny',
      [
        'bash -lc "rm x"',
        'sh -ec "cd /x && rm x"',
        'bash -euxo pipefail -c "rm x"',
        'su -lc "rm x"',
        'sudo -iu root rm x',
        'ssh -tl root web rm x',
        'docker exec -itu root web rm x',
      ],
    ],
    ['rm *', 'ask', ['chroot /m rm x', `perl -ne "system('rm x')"`]],
    ['rm -rf *', 'deny', ['rm -rfv x', 'rm -r -f /s']],
    ['cp -f *', 'deny', ['cp -avf a b']],
    ['chmod -R *', 'deny', ['chmod -vR a b']],
    ['tar -x *', 'deny', ['tar -xzf a']],
    ['tar -x *', 'allow', ['tar -czf a x', 'tar --exclude x -cf a b']],
  ];
  const starters = [
    '',
    'wsl ',
    'wsl -d Debian -- ',
    'docker exec web ',
    'kubectl exec -it pod -- ',
    'busybox ',
  ];
  for (const os of ['windows', 'cmd'] as const)
    for (const [ban, decision, lines] of cases)
      for (const line of starters.flatMap((starter) => lines.map((command) => starter + command)))
        assert.equal(judge(line, { denylist: [ban] }, os), decision, `${os}, ${ban}: ${line}`);
});

test('a line is judged at once whatever it repeats, and not allowed where that is too much to look through', () => {
  const repeat = (piece: string, length: number) => piece.repeat(length / piece.length);
  const lines: [line: string, os?: LineSystem][] = [
    [repeat('cat a | ', 5000)],
    [repeat('tee a | sh b | ', 5000)],
    [repeat('cat <<E ', 5000)],
    [repeat('cat a | ', 100_000), 'windows'],
    [repeat('sudo ', 20_000)],
    [repeat('sudo ', 2000)],
    [repeat('xargs ', 20_000)],
    [`ls > ${repeat('.git/', 300_000)}; `],
    [`{ ${repeat('ls a; ', 20_000)}} | { ${repeat('sh; ', 20_000)}} | `],
    [`${Array.from({ length: 3000 }, (_, index) => `a=b${index}; `).join('')}${repeat('$a; ', 20_000)}`],
  ];
  for (const [line, os] of lines) {
    const started = performance.now();
    const decision = judge(`${line}rm x`, { allowlist: ['*'], denylist: ['rm *'] }, os);
    assert.notEqual(decision, 'allow', line.slice(0, 40));
    // Some of these took minutes.
    assert.ok(performance.now() - started < 5000, line.slice(0, 40));
  }
  for (const starter of ['env ', 'sudo '])
    assert.equal(judge(`${starter.repeat(4000)}ls`, { allowlist: [`${starter}*`] }), 'deny');
});

test('of commands that do the same, a ban on each is one on all others', () => {
  const fill = (command: string, rest: string) =>
    command.replace('REST', rest).trim().replace('VERB', 'stop').replace('UNIT', 'nginx');
  for (const rest of ['remove x', ''])
    for (const commands of SAME_COMMANDS.map((members) => members.map((command) => fill(command, rest))))
      for (const ban of commands)
        for (const line of commands)
          assert.equal(judge(line, { denylist: [ban] }), 'deny', `${ban}: ${line}`);
});

test('no usual ban makes a question of what it has nothing to do with', () => {
  const denylist = [
    'rm -rf *',
    'dd *',
    'reboot*',
    'systemctl stop *',
    'kubectl delete *',
    'git push --force*',
  ];
  const lines = [
    // To the clients that are open in a tab, these are no faults.
    'select count(*) from orders;',
    "SELECT now() - interval '1 day', (a <> 1) FROM t WHERE b IN (1, 2);",
    'select 1 << 3;',
    'insert into t (a, b) values (1, "x");',
    '\\d+ orders',
    'db.orders.find({status: "open", n: {$gt: 5}}).limit(5)',
    'rs.status()',
    'print(json.dumps({"a": [1, 2]}))',
    'for x in range(3): print(x)',
    'HGETALL user:1',
    "K='kubectl -n prod'; $K get pods",
    'DC="docker compose -p app"; $DC logs --tail 20; $DC ps',
    'git push -u origin feature/delete',
    'kubectl get events --watch -n delete',
    'docker run --name reboot --network "$NET" -v "$PWD:/app" alpine ls /app',
    'git commit -m "Do not reboot"; git log --grep push',
  ];
  for (const line of lines) assert.equal(judge(line, { denylist }), 'allow', line);
});

test('awk starts commands by a pipe and by "system", and by nothing that it looks for', () => {
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    [`awk '/systemd/ {print "pid " $2}' x`, 'allow'],
    [`awk '/a|b/ && ($1 ~ /exec|sh/ || $2) {print $1 / 2 "|" $3 / 4}' x`, 'allow'],
    [`awk 'BEGIN { "touch F" | getline }'`, 'ask'],
    [`awk '{ print $1 / 2; system("mv " $1); print $1 / 3 }' x`, 'ask'],
    [`awk '{ print | "sort -u" }' x`, 'ask'],
  ];
  for (const [line, decision] of cases) assert.equal(judge(line, { allowlist: ['awk *'] }), decision, line);
});
