const START_FILE =
  /(^|[\\/])(\.?bash(\.bash)?rc|\.bash_(aliases|log(in|out)|profile)|\.kshrc|\.profile|etc\/profile|\.?z(log(in|out)|profile|sh(env|rc))|config\.fish|(Microsoft\.\w+_)?profile\.ps1|(conf|profile)\.d\/[^/]+\.(fish|sh))$/i;

/** Whether shells run the file by themselves when they start or end, so that writing there runs commands later. */
export function isStartFile(path: string): boolean {
  return START_FILE.test(path);
}
