/** Where an account's files lie now. */
export interface MediaRoots {
  readonly root: string;
  /** The folder in which early versions kept media in the clear, while it is still there. */
  readonly legacy?: string | undefined;
}

/** Paths are stored whole, and the data folder may have been moved since. Gives where that file lies now. */
export function resolveMedia(path: string, { root, legacy }: MediaRoots): string {
  const inRoot = /(?:^|\/)velmura(?:-[^/]*)?\/(\w+\/[^/]+)$/.exec(path)?.[1];
  if (inRoot) return `${root}/${inRoot}`;
  return path && legacy ? `${legacy}/${path.slice(path.lastIndexOf("/") + 1)}` : path;
}
