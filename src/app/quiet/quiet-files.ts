import { type Files, type Jobs, PlatformError } from "#platform/platform.ts";

/**
 * The files as the quiet session has them. Both histories name the same sealed files, so it can read what it knows the
 * path of. But it lists, changes and deletes only what it has made itself.
 */
export function quietFiles(files: Files, jobs: Jobs, accountRoot: string): { files: Files; jobs: Jobs } {
  const own = new Set<string>();
  /** What was written over a file of the real account, such as a choice of language. */
  const inMemory = new Map<string, Uint8Array>();

  async function claim(path: string): Promise<boolean> {
    if (!own.has(path) && path.startsWith(`${files.documents}/`) && !(await files.stat(path))) own.add(path);
    return own.has(path);
  }

  async function changing<Result>(path: string, change: () => Promise<Result>): Promise<Result> {
    if (!(await claim(path))) throw new PlatformError("exists", "the file is in use");
    return change();
  }

  return {
    files: {
      documents: files.documents,
      support: files.support,
      // A copy, since whoever reads a file may hand its bytes over.
      read: async (path) => inMemory.get(path)?.slice() ?? files.read(path),
      stat: (path) => files.stat(path),
      freeBytes: () => files.freeBytes(),
      lendRoom: (work) => files.lendRoom(work),
      addressOf: (path, type) => files.addressOf(path, type),
      list: async (folder) => (await files.list(folder)).filter(({ name }) => own.has(`${folder}/${name}`)),
      async write(path, data, how) {
        if (await claim(path)) await files.write(path, data, how);
        else inMemory.set(path, data);
      },
      copyIn: (path, file, how) => changing(path, () => files.copyIn(path, file, how)),
      append: (path, data) => changing(path, () => files.append(path, data)),
      open: (path, how) =>
        how === "read" ? files.open(path, how) : changing(path, () => files.open(path, how)),
      rename: (from, to) => changing(from, () => changing(to, () => files.rename(from, to))),
      async makeFolder(path) {
        if (path.startsWith(`${accountRoot}/`)) await files.makeFolder(path);
      },
      async remove(path) {
        inMemory.delete(path);
        if (own.has(path)) await files.remove(path);
      },
    },
    jobs: {
      sealFile: (job) => changing(job.sealed, () => jobs.sealFile(job)),
      openFile: (job) => changing(job.plain, () => jobs.openFile(job)),
      resealFile: (job) => changing(job.parts, () => jobs.resealFile(job)),
      joinTracks: (job) => changing(job.joined, () => jobs.joinTracks(job)),
      digestFile: (job) => jobs.digestFile(job),
      sumPart: (job) => jobs.sumPart(job),
      checkFile: (job) => jobs.checkFile(job),
      stretchPin: (job) => jobs.stretchPin(job),
      checkPack: (job) => jobs.checkPack(job),
      argon2id: (job) => jobs.argon2id(job),
      solvePowChallenge: (job) => jobs.solvePowChallenge(job),
    },
  };
}
