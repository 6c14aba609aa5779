import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readLine } from '../../command-lines/readLine.ts';
import { nameProgram } from './nameProgram.ts';

test('a program is told by its name and by where it leads, and none of its other words', () => {
  const cases: [line: string, told: string][] = [
    ['psql postgres://app:SECRET@db', 'psql'],
    ['redis-cli -a SECRET', 'redis-cli'],
    ['PGPASSWORD=SECRET /usr/bin/psql -h db', 'psql'],
    [
      "ssh -o ProxyCommand='nc -X SECRET %h' -vp 22 -oPort=23 me@web1 mysql -pSECRET",
      'ssh -vp 22 -oPort=23 me@web1',
    ],
    ['ssh -i key -J jump web1 -l me', 'ssh -J jump web1 -l me'],
    ['ssh -t jump ssh -A web1 mysql -pSECRET', 'ssh jump ssh web1'],
    ["ssh jump -t 'TOKEN=SECRET sudo -iu postgres'", 'ssh jump sudo -iu postgres'],
    ['ssh ssh://me:SECRET@web1', 'ssh ssh://me:[REDACTED:CREDENTIAL]@web1'],
    ['/usr/bin/python3 /usr/bin/pgcli postgres://app:SECRET@db', 'pgcli'],
    ['python3 -c "connect(\'/SECRET\')"', 'python3'],
    ['sshpass -p SECRET ssh web1', 'sshpass ssh web1'],
    ['env TOKEN=SECRET ssh web1', 'env ssh web1'],
    ['telnet console1 2001', 'telnet console1 2001'],
    ['sudo -u postgres psql postgres://app:SECRET@db', 'sudo -u postgres'],
    ['sudo -iu postgres', 'sudo -iu postgres'],
    ['sudo mysql -u root -pSECRET', 'sudo'],
    ['sudo su - oracle', 'sudo su oracle'],
    ["su -c 'mysql -pSECRET' oracle", 'su oracle'],
    ['sudo docker exec -it -e TOKEN=SECRET -u root web1 mysql -pSECRET', 'sudo docker exec -u root web1'],
    [
      'docker --context prod compose -p shop exec --env A=SECRET web sh',
      'docker --context prod -p shop exec web',
    ],
    ['docker login -u me -p SECRET', 'docker'],
    ['docker run -it -u me my/mysql -hdb -uroot -pSECRET', 'docker run -u me my/mysql'],
    ['docker compose -p shop run --rm cli -p SECRET', 'docker -p shop run cli'],
    ['podman run --unknown my/sh sh -c SECRET', 'podman run sh'],
    ['docker run --unknown my/sh -c SECRET', 'docker run'],
    ['kubectl run cli --image=my/curl -- --user me:SECRET https://a', 'kubectl run cli'],
    [
      'kubectl --token SECRET -n run exec -it web-0 -c app -- mysql -pSECRET',
      'kubectl -n run exec web-0 -c app',
    ],
    ['kubectl create secret generic db --from-literal=key=SECRET', 'kubectl'],
    ['virsh console web1', 'virsh console web1'],
    ['gcloud compute ssh --password SECRET web1', 'gcloud ssh web1'],
    ['gosu postgres psql postgres://app:SECRET@db', 'gosu postgres'],
    [`${'sudo '.repeat(4000)}ls`, 'sudo '.repeat(10).trim()],
    ['aws ssm start-session --parameters SECRET --target i-1', 'aws start-session --target i-1'],
  ];
  for (const [line, told] of cases) {
    assert.equal(nameProgram(readLine(line, undefined).commands[0]!.meant), told, line);
  }
});
