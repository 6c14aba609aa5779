/** A tab's output from an offset on, as far as it is still kept. */
export interface BufferDelta {
  data: string;
  /** Where it ends, counted in all that the tab has ever shown. */
  offset: number;
  /** When the beginning is lost: puts an emulator into the modes that hold where `data` begins. */
  modes?: string;
}
