/** A browser that does not draw the windows because the machine's administrator has set it up so. */
export class PolicyError extends Error {
  constructor(program: string, policy: string) {
    super(
      `${program} may not draw the window: the administrator of this machine ${policy}. Name a Chromium browser without such a policy in TOVREL_BROWSER, or run the headless server: npm run server`,
    );
  }
}

export const FORBIDS_DEBUGGING = 'forbids remote debugging, by which Tovrel directs its windows';
