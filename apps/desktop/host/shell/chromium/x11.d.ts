declare module 'x11' {
  type Answer<Value> = (error: Error | null, value: Value) => void;
  type Property = { data: Buffer; bytesAfter: number };

  interface Client {
    atoms: Record<'WM_CLASS' | 'STRING' | 'WINDOW' | 'CARDINAL', number>;
    on(event: 'error' | 'end', listener: () => void): void;
    on(event: 'event', listener: (change: { wid: number; atom: number }) => void): void;
    InternAtom(mustExist: boolean, name: string, answer: Answer<number>): void;
    GetProperty(
      deletes: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: (error: Error | null, property?: Property) => void,
    ): void;
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      bitsEach: number,
      values: readonly number[],
    ): void;
    GetImage(
      format: number,
      window: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    ChangeWindowAttributes(window: number, attributes: { eventMask: number }): void;
  }

  const x11: {
    createClient(
      options: { shm: false; display?: string },
      answer: Answer<{ client: Client; screen: [{ root: number }] }>,
    ): void;
    eventMask: { PropertyChange: number };
  };
  export default x11;
}
