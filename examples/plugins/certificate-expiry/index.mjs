// Copy this folder to where docs/plugins.md says and start Tovrel: the agent has one tool more.
import { X509Certificate } from 'node:crypto';

const DAY_MS = 86_400_000;

/** @public */
export function register(ctx) {
  ctx.registerTool({
    name: 'certificate_expiry',
    description: 'Tell whom an X.509 certificate names and how many days it has left.',
    params: { pem: { type: 'string', description: 'The certificate in PEM form' } },
    handler({ pem }) {
      const { subject, validToDate } = new X509Certificate(pem);
      return { subject, validTo: validToDate, daysLeft: Math.floor((validToDate - Date.now()) / DAY_MS) };
    },
  });
}
