import { listBoard, printPost } from "#relay/board/print-board.ts";
import type { Relay } from "#relay/relay.ts";

/** What whoever runs this relay reads of its board: the list, and then each post as a whole, the oldest first. */
export function boardAt({ board: { folder } }: Relay): string {
  const list = listBoard(folder);
  const names = list.flatMap((line) => /^(\w{8}) · /.exec(line)?.[1] ?? []);
  return [...list, ...names.reverse().flatMap((name) => [...printPost(folder, name), ""])].join("\n");
}
