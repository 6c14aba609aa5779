interface Login {
  host: string;
  username: string;
}

export type LoginScheme = 'Basic' | 'NTLM' | 'Kerberos';

const WHERE = 'under Connections → WinRM, then open the tab again.';
/** By what a host offers, the best first. "Negotiate" leads to either of the first two. */
const SCHEMES: readonly { scheme: LoginScheme; offer: RegExp; advice: string }[] = [
  { scheme: 'NTLM', offer: /\b(?:Negotiate|NTLM)\b/i, advice: 'choose NTLM' },
  {
    scheme: 'Kerberos',
    offer: /\b(?:Negotiate|Kerberos)\b/i,
    advice: 'choose Kerberos, which needs HTTPS and a ticket,',
  },
  { scheme: 'Basic', offer: /\bBasic\b/i, advice: 'choose Basic' },
];

/** The host does not let the user in. To try again would only count as one more wrong password. */
export class LoginRefusal extends Error {}

/** Reads the "WWW-Authenticate" header of a host that has refused a login: the password is wrong only if it was looked at. */
export function explainRefusal({ host, username }: Login, asked: LoginScheme, offers = ''): LoginRefusal {
  const offered = SCHEMES.filter(({ offer }) => offer.test(offers));
  if (asked === 'Basic' && offered.some(({ scheme }) => scheme === asked)) {
    return refusePassword({ host, username });
  }
  const other = offered.find(({ scheme }) => scheme !== asked);
  const wayOut = other ? `; ${other.advice} ${WHERE}` : `. It offers ${offers || 'none at all'}.`;
  return new LoginRefusal(`${host} takes no ${asked} login${wayOut}`);
}

export function refusePassword({ host, username }: Login): LoginRefusal {
  return new LoginRefusal(`${host} refused the password of "${username}". Correct it ${WHERE}`);
}

export function refusePlainText({ host }: Login): LoginRefusal {
  return new LoginRefusal(`${host} takes nothing over HTTP that is not encrypted; choose NTLM ${WHERE}`);
}
