// Under a name of this module's own, the build can tell that reading it has no effect, and leaves out
// the segmenters that packages make when they load and never use. Each takes long and much memory.
export const { Segmenter } = Intl;
