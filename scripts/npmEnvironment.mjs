import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * What the user's own settings tell npm here: how to reach a registry, and where to keep what came from it. There are a
 * hundred others, more with each version, and many make npm install something else than the lock file says, or nothing.
 */
const KEPT_SETTINGS =
  /^(\/\/.*|@.*|registry|replace-registry-host|proxy|https?-proxy|noproxy|ca|cafile|cert|key|strict-ssl|local-address|maxsockets|fetch-.*|cache)$/;

function isKept(setting) {
  return KEPT_SETTINGS.test(setting.trim().toLowerCase().replaceAll('_', '-'));
}

/** Answers the environment for npm. The files of settings that it names are written into `folder`. */
export function npmEnvironment(folder) {
  const variables = Object.entries(process.env).filter(([name]) => {
    // For npm, NODE_ENV is a setting too: "production" leaves out what developers need.
    if (name === 'NODE_ENV') return false;
    return !/^npm_config_/i.test(name) || isKept(name.slice('npm_config_'.length));
  });
  const env = Object.fromEntries(variables);

  // npm names them to its scripts, but the program can also be started without it.
  const { npm_config_userconfig = join(homedir(), '.npmrc'), npm_config_globalconfig } = process.env;
  for (const [name, path] of Object.entries({ npm_config_userconfig, npm_config_globalconfig })) {
    if (!path) continue;
    const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n') : [];
    env[name] = join(folder, name);
    writeFileSync(env[name], lines.filter((line) => isKept(line.split(/=|\[\]/, 1)[0])).join('\n'));
  }
  return env;
}
