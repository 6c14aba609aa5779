/*
 * Forwards WS-Management envelopes to a running host over HTTP and keeps track of the shells that
 * they open and close. Each post reads the action of its own request to update that set, which
 * `dropShells` later uses to delete whatever is still open.
 */
import {
  ACTIONS,
  ADDRESSING_NAMESPACE,
  extractShellId,
  SOAP_NAMESPACE,
  WSMAN_NAMESPACE,
} from '@tovrel/backend/services/winrm/wsman.ts';
import { firstText, parseXml } from '@tovrel/backend/services/winrm/xml.ts';
import type { WinrmHost } from './startWinrmHost.ts';

const POWERSHELL_URI = 'http://schemas.microsoft.com/powershell/Microsoft.PowerShell';

/** A real host, to which requests are passed on as they are. */
export class RelayedHost {
  readonly openShells = new Set<string>();
  readonly #host: WinrmHost;

  constructor(host: WinrmHost) {
    this.#host = host;
  }

  async post(envelope: string): Promise<{ status: number; envelope: string }> {
    const { host, port, username, password } = this.#host;
    // The login goes out as Basic, so the host has to admit that scheme.
    const login = Buffer.from(`${username}:${password}`).toString('base64');
    const response = await fetch(`http://${host}:${port}/wsman`, {
      method: 'POST',
      headers: { Authorization: `Basic ${login}` },
      body: envelope,
    });
    const answer = await response.text();
    const action = firstText(parseXml(envelope), 'Action');
    // A new shell's id stands in the host's answer, whereas a deletion names its shell in the
    // request.
    if (action === ACTIONS.Create) this.openShells.add(extractShellId(parseXml(answer)));
    if (action === ACTIONS.Delete) this.openShells.delete(firstText(parseXml(envelope), 'Selector'));
    return { status: response.status, envelope: answer };
  }

  async dropShells(): Promise<void> {
    // Every deletion passes through `post`, which also takes the id out of the set.
    await Promise.all([...this.openShells].map((shellId) => this.post(deletion(shellId))));
  }
}

function deletion(shellId: string): string {
  return (
    `<s:Envelope xmlns:s="${SOAP_NAMESPACE}" xmlns:a="${ADDRESSING_NAMESPACE}" xmlns:w="${WSMAN_NAMESPACE}"><s:Header>` +
    `<a:Action>${ACTIONS.Delete}</a:Action><w:ResourceURI>${POWERSHELL_URI}</w:ResourceURI>` +
    `<w:SelectorSet><w:Selector Name="ShellId">${shellId}</w:Selector></w:SelectorSet></s:Header><s:Body/></s:Envelope>`
  );
}
