import { printBoard } from "#relay/board/print-board.ts";
import type { Relay } from "#relay/relay.ts";

/** What whoever runs this relay reads of its board. */
export function boardAt({ board }: Relay): string {
  return [...printBoard(board.folder)].join("\n");
}
