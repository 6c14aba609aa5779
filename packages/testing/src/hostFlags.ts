/** Ends the host together with its test, also when the test is killed. */
const END_WITH_TEST = 'data:text/javascript,process.stdin.resume().once("end", () => process.exit())';
const KEEP_COMPILED_CODE = new URL('../../../scripts/keepCompiledCode.mjs', import.meta.url).href;

/** The flags of Node.js with which a test starts either host. */
export const HOST_FLAGS = ['--import', KEEP_COMPILED_CODE, '--import', END_WITH_TEST];
