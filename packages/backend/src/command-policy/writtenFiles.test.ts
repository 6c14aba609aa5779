import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CommandPolicyDecision } from '@tovrel/shared/tools/commandPolicy.ts';
import { judgeLine } from './judgeLine.ts';

/** What agents write to make a file and use it at once. */
const LINES = [
  `cat > backup.sh <<'EOF'
#!/bin/bash
set -e
files=(/etc /home)
stamp=$(date +%F)
for f in "\${files[@]}"; do tar czf "/backup/$(basename "$f")-$stamp.tar.gz" "$f"; done
EOF
chmod +x backup.sh && ./backup.sh`,
  `cat > /usr/local/bin/check.sh <<'EOF'
#!/bin/sh
used=\`df / | awk 'NR==2 {print $5}' | tr -d %\`
[ "$used" -gt 90 ] && echo "disk full (\${used}%)"
EOF
chmod 755 /usr/local/bin/check.sh
/usr/local/bin/check.sh; echo "exit: $?"`,
  `mkdir -p /opt/app && cat > /opt/app/docker-compose.yml <<'EOF'
services:
  web:
    image: nginx
    ports: ["8080:80"]
    environment:
      - HOST=\${HOST:-localhost}
EOF
cd /opt/app && docker compose up -d`,
  `sudo tee /etc/systemd/system/app.service > /dev/null <<'EOF'
[Unit]
Description=App (web)
[Service]
ExecStart=/bin/sh -c 'exec /opt/app/run --port \${PORT}'
ExecStartPost=/bin/sh -c 'echo $(date)'
EOF
export SYSTEMD_PAGER=cat; sudo systemctl daemon-reload && sudo systemctl restart app`,
  `cat <<'EOF' > /etc/cron.d/backup
0 3 * * * root [ -x /opt/b.sh ] && /opt/b.sh > /var/log/b-$(date +\\%F).log
EOF
export LANG=C; crontab -l`,
  `cat > setup.py <<'EOF'
import os
names = [f'{x}' for x in os.environ if x.startswith('\${')]
print(names[0])
EOF
set -e
python3 setup.py`,
  `cat > nginx.conf <<'EOF'
server {
  location ~* \\.(js|css)$ { expires 1d; }
  log_format x '\${request} [$time_local]';
}
EOF
if [ $? -eq 0 ]; then sudo nginx -t -c "$PWD/nginx.conf"; fi`,
  `cat > Dockerfile <<'EOF'
FROM node:20
RUN [ "npm", "ci" ]
CMD ["sh", "-c", "node \${APP}"]
EOF
tag=app:$(date +%s); docker build -t "$tag" .`,
  `cat > deploy.sh <<'EOF'
#!/bin/bash
version=\${1:-latest}
hosts=(web1 web2)
for h in "\${hosts[@]}"; do ssh "$h" "docker pull app:$version"; done
EOF
for i in 1 2; do bash deploy.sh "v$i"; done`,
  `cat > Makefile <<'EOF'
VERSION := $(shell git describe)
build:
	go build -ldflags "-X main.v=$(VERSION)" ./cmd/[a-z]*
EOF
make build; status=$?; echo "make: $status"`,
  `cat > query.sql <<'EOF'
SELECT \`id\`, data->'tags'[1] FROM t WHERE name IN ('a', 'b');
EOF
count=$(mysql app < query.sql | wc -l); echo "$((count - 1)) rows"`,
  `cat > .github/workflows/ci.yml <<'EOF'
on: [push]
jobs:
  test:
    steps:
      - run: echo \${{ github.sha }}
EOF
git add .github && git commit -m 'Add CI' && git push origin "$(git branch --show-current)"`,
  `cat <<'EOF' | sudo tee /etc/logrotate.d/app > /dev/null
/var/log/app/*.log {
  postrotate
    kill -HUP \`cat /run/app.pid\`
  endscript
}
EOF
sudo logrotate -d /etc/logrotate.d/app; test $? -eq 0 && echo ok`,
  `cat >> ~/notes.md <<'EOF'
Run \`uptime\` and [read this](https://example.com/).
EOF
n=$(wc -l < ~/notes.md); echo "$n lines"`,
  `cat > values.yaml <<'EOF'
image: {repository: app, tag: "\${TAG}"}
args: ["--pid", "$(cat /run/x)"]
EOF
for ns in test prod; do helm upgrade app . -n "$ns" -f values.yaml; done`,
];

test('a text that only goes into a file raises no question', () => {
  const rules = { allowlist: [], denylist: ['reboot *'], asklist: [], nameCoversArguments: true };
  for (const line of LINES) {
    assert.equal(judgeLine(line, { ...rules, fallback: 'allow', os: undefined }), 'allow', line);
  }
  // What a command hands on may become a value all the same, and a value run.
  for (const line of [
    "cat <<'E' | { read -r a; ((a)); }\nb[$(reboot)]\nE",
    "a=$(cat <<'E'\nb[$(reboot)]\nE\n); ((a))",
    'cat > x <<E\n$(reboot)\nE',
  ]) {
    assert.notEqual(judgeLine(line, { ...rules, fallback: 'allow', os: undefined }), 'allow', line);
  }
});

test('a script that the line writes and runs is read like the line', () => {
  const rules = { allowlist: [], denylist: ['reboot *'], asklist: [], nameCoversArguments: true };
  const cases: [line: string, decision: CommandPolicyDecision][] = [
    ["cat > /tmp/x.sh <<'E'\nset -e\nsudo reboot\nE\nchmod +x /tmp/x.sh && nohup /tmp/x.sh &", 'deny'],
    ["cat > x.sh <<'E'\nreboot\nE\nsudo bash -x ./x.sh", 'deny'],
    ["cat <<'E' | sudo tee x.sh > /dev/null\nreboot\nE\nsh x.sh", 'deny'],
    ['echo reboot >> x; source x', 'deny'],
    ["cat > x.py <<'E'\nimport os\nos.system('reboot')\nE\npython3 x.py", 'ask'],
    ["cat > x.sh <<'E'\nreboot\nE\nchmod +x x.sh; cat x.sh; bash y.sh", 'allow'],
    ['echo reboot | cat - x.sh; sh x.sh', 'allow'],
  ];
  for (const [line, decision] of cases)
    assert.equal(judgeLine(line, { ...rules, fallback: 'allow', os: undefined }), decision, line);
});
