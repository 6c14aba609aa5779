/** Commands that do the same, by how they begin. Whoever is refused one of them tries the next. */
const SAME_COMMANDS = [
  ['apt|apt-get', 'apt', 'apt-get'],
  ['dnf|yum', 'dnf', 'yum'],
  ['docker(-compose| compose)', 'docker compose', 'docker-compose'],
  ['docker container', 'docker'],
  ['docker image rm', 'docker rmi'],
  ['unlink|find(?= .*-delete( |$))', 'rm'],
  [String.raw`service (\S+) (\S+)`, 'systemctl $2 $1'],
  [String.raw`reboot|systemctl( -\S+)* reboot|(tel)?init 6`, 'reboot', 'shutdown -r'],
  [String.raw`halt|poweroff|systemctl( -\S+)* (halt|poweroff)|(tel)?init 0`, 'halt', 'poweroff', 'shutdown'],
  [String.raw`shutdown(?= (.* )?[-/]\w*r)`, 'reboot', 'restart-computer'],
  [String.raw`shutdown(?! (.* )?[-/]\w*[acr])`, 'halt', 'poweroff', 'stop-computer'],
  ['restart-computer', 'reboot', 'shutdown /r'],
  ['stop-computer', 'halt', 'poweroff', 'shutdown /s'],
  ['(net|sc) stop|stop-service|spsv', 'net stop', 'sc stop', 'stop-service'],
].map(([pattern, ...names]) => ({ pattern: new RegExp(`^(?:${pattern})(?= |$)`, 's'), names }));

/** What else does what the command does, word by word. Its program is given by its name in small letters. */
export function sameCommands(command: readonly string[]): string[][] {
  const text = command.join(' ');
  return SAME_COMMANDS.flatMap(({ pattern, names }) =>
    pattern.test(text) ? names.map((name) => text.replace(pattern, name).split(' ')) : [],
  );
}
