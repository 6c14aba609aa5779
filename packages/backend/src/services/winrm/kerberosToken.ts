/** What is used of the npm package `kerberos`, which a user may install beside this program. */
interface KerberosModule {
  GSS_MECH_OID_KRB5: number;
  initializeClient(
    service: string,
    options: { mechOID: number },
  ): Promise<{ step(challenge: string): Promise<string> }>;
}

/** The module's name as a plain text: it is looked up when the first ticket is needed, and may be missing. */
const KERBEROS_MODULE: string = 'kerberos';

/**
 * The first token, in base64, of a security context for the host's HTTP service, made from the tickets of whoever
 * runs this process; nothing when there is no Kerberos client or it has no ticket for the host.
 */
export async function createKerberosToken(host: string): Promise<string | undefined> {
  // Both name the principal HTTP/host; the system libraries want it in different forms.
  const principal = process.platform === 'win32' ? `HTTP/${host}` : `HTTP@${host}`;
  try {
    const kerberos: KerberosModule = await import(KERBEROS_MODULE);
    const client = await kerberos.initializeClient(principal, { mechOID: kerberos.GSS_MECH_OID_KRB5 });
    return await client.step('');
  } catch {
    return undefined;
  }
}
