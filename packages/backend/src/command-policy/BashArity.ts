/** Command prefixes by the number of leading words that name the command together with its subcommands. */
const PREFIXES: Record<1 | 2 | 3, string> = {
  1: `cat, cd, chmod, chown, cp, echo, env, export, grep, kill, killall, ln, ls, mkdir, mv, ps, pwd, rm, rmdir, sleep,
    source, tail, touch, unset, which`,
  2: `bazel, brew, bun, cargo, cdk, cf, cmake, composer, consul, crictl, deno, docker, eksctl, firebase, flyctl, git,
    go, gradle, helm, heroku, hugo, ip, kind, kubectl, kustomize, make, mc, minikube, mongosh, mysql, mvn, ng, npm,
    nvm, nx, openssl, pip, pipenv, pnpm, poetry, podman, psql, pulumi, pyenv, python, rake, rbenv, redis-cli, rustup,
    serverless, skaffold, sls, sst, swift, systemctl, terraform, tmux, turbo, ufw, vault, vercel, volta, wp, yarn`,
  3: `aws, az, doctl, gcloud, gh, sfdx, bun run, bun x, cargo add, cargo run, consul kv, deno task, docker builder,
    docker compose, docker container, docker image, docker network, docker volume, eksctl create, git config,
    git remote, git stash, ip addr, ip link, ip netns, ip route, kind create, kubectl kustomize, kubectl rollout,
    mc admin, npm exec, npm init, npm run, npm view, openssl req, openssl x509, pnpm dlx, pnpm exec, pnpm run,
    podman container, podman image, pulumi stack, terraform workspace, vault auth, vault kv, yarn dlx, yarn run`,
};

const LONGEST_KEY_WORDS = 2;

export const ARITY: ReadonlyMap<string, number> = new Map(
  Object.entries(PREFIXES).flatMap(([arity, names]) =>
    names.split(/,\s*/).map((name) => [name, Number(arity)] as const),
  ),
);

/** The leading tokens that name the command: "git status" of "git status -s", "docker compose up" of its calls. */
export function prefix(tokens: readonly string[]): string[] {
  for (let count = Math.min(tokens.length, LONGEST_KEY_WORDS); count > 0; count--) {
    const arity = ARITY.get(tokens.slice(0, count).join(' '));
    if (arity !== undefined) return tokens.slice(0, arity);
  }
  return tokens.slice(0, 1);
}
