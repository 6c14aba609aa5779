interface Login {
  host: string;
  username: string;
}

export type LoginScheme = 'Basic' | 'NTLM' | 'Kerberos';

const WHERE = 'under Connections → WinRM, then open the tab again.';
/** By what a host offers, the best first. "Negotiate" leads to either of the first two. */
const SCHEMES: readonly (readonly [scheme: LoginScheme, offer: RegExp])[] = [
  ['NTLM', /\b(?:Negotiate|NTLM)\b/i],
  ['Kerberos', /\b(?:Negotiate|Kerberos)\b/i],
  ['Basic', /\bBasic\b/i],
];

/** The host does not let the user in. To try again would only count as one more wrong password. */
export class LoginRefusal extends Error {}

/** Reads the "WWW-Authenticate" header of a host that has refused a login: the password is wrong only if it was looked at. */
export function explainRefusal({ host, username }: Login, asked: LoginScheme, offers = ''): LoginRefusal {
  const offered = SCHEMES.filter(([, offer]) => offer.test(offers)).map(([scheme]) => scheme);
  if (asked === 'Basic' && offered.includes(asked)) return refusePassword({ host, username });
  const other = offered.find((scheme) => scheme !== asked);
  return new LoginRefusal(
    `${host} takes no ${asked} login${other ? `; choose ${other} ${WHERE}` : `. It offers ${offers || 'none at all'}.`}`,
  );
}

export function refusePassword({ host, username }: Login): LoginRefusal {
  return new LoginRefusal(`${host} refused the password of "${username}". Correct it ${WHERE}`);
}

export function refusePlainText({ host }: Login): LoginRefusal {
  return new LoginRefusal(`${host} takes nothing over HTTP that is not encrypted; choose NTLM ${WHERE}`);
}
