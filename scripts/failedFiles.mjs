/** A reporter of the test runner: lists the files in which a test has failed, a line each. */
export default async function* failedFiles(events) {
  const files = new Set();
  for await (const { type, data } of events) {
    if (type === 'test:fail' && data.file) files.add(data.file);
  }
  yield [...files].join('\n');
}
