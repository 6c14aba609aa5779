/**
 * Writes out the commands and steps for an offline domain join; nothing here runs them. The domain
 * controller's side provisions a blob file, which is carried to the member and applied there.
 */
const DEFAULT_BLOB_FILE = 'C:\\temp\\odj.blob';

export interface OfflineJoinRequest {
  domain: string;
  machine: string;
  dcConnection: string;
  memberConnection: string;
}

export interface OfflineJoinPlan {
  domain: string;
  machine: string;
  provisionOn: string;
  applyOn: string;
  steps: string[];
}

export function djoinProvisionCommand(domain: string, machine: string, saveFile = DEFAULT_BLOB_FILE): string {
  return `djoin /provision /domain ${domain} /machine ${machine} /savefile ${saveFile}`;
}

export function djoinRequestCommand(loadFile = DEFAULT_BLOB_FILE): string {
  return `djoin /requestODJ /loadfile ${loadFile} /localos /windowspath C:\\Windows`;
}

/** How to join a machine to a domain whose controller it cannot reach by SMB. */
export function planOfflineJoin(request: OfflineJoinRequest): OfflineJoinPlan {
  const { dcConnection, memberConnection } = request;
  const domain = request.domain.trim();
  const machine = request.machine.trim();
  if (!domain || !machine) throw new Error('domain and machine required');
  // Named after the machine, so that plans for different machines do not share a blob. Both
  // commands get this path: for PC7 one saves and the other loads C:\temp\PC7.odj.
  const file = `C:\\temp\\${machine}.odj`;
  const steps = [
    `On ${dcConnection}: ${djoinProvisionCommand(domain, machine, file)}`,
    `Copy blob to ${memberConnection} (no SMB — PSRP/WinRM file or a PowerShell remoting client library)`,
    `On ${memberConnection}: ${djoinRequestCommand(file)}`,
    `Restart ${memberConnection}`,
    `Verify PartOfDomain and Get-ADComputer ${machine}`,
  ];
  return { domain, machine, provisionOn: dcConnection, applyOn: memberConnection, steps };
}
