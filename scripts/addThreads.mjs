// Imported before a host. Whatever asks a network drive that has gone holds a thread of the pool until the drive is back,
// and the four that Node.js begins with are soon gone: then no file is read and no name of a host is found any more.
import { stat } from 'node:fs/promises';

const { UV_THREADPOOL_SIZE } = process.env;
if (UV_THREADPOOL_SIZE === undefined) {
  process.env.UV_THREADPOOL_SIZE = '32';
  // The pool takes its size at its first use, and the shells in the tabs are not to inherit it.
  await stat(process.execPath);
  delete process.env.UV_THREADPOOL_SIZE;
}
