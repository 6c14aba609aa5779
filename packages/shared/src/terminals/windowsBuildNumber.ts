/** Reads the build out of a Windows release text such as "10.0.14393". */
export function parseWindowsBuildNumber(release: string | undefined): number | undefined {
  const build = release?.trim().match(/^\d+\.\d+\.(\d+)/)?.[1];
  return build === undefined ? undefined : Number(build);
}
