/*
 * Checks which item gets which tile, given the places that have come, the announced count and the
 * deleted places.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { albumTiles } from "./album-layout.ts";

// "-" is a tile without an item, and "5+3" is item 5 with three more hidden. 0b00110 marks places
// 1 and 2 as gone.
test.each<[places: number[], count: number, shown: string[], gone?: number]>([
  [[0], 3, ["0", "-", "-"]],
  [[0, 3], 5, ["0", "3", "-"], 0b00110],
  [[4, 5, 6], 7, ["4", "5", "6"], 0b01111],
  [[1, 0], 0, ["0", "1"]],
  [[0, 1, 2, 3, 4, 5, 6], 7, ["0", "1", "2", "3+3"]],
  [[5, 6], 7, ["-", "-", "-", "5+3"]],
])(
  "of the items %j of %i, each has its own tile, and hidden ones can be reached",
  (places, count, shown, gone) => {
    const members = places.map((albumIdx) => newMessage(`${albumIdx}`, false, "", 0, { albumIdx }));
    const tiles = albumTiles(members, count, gone).map(
      ({ member, more }) => `${member?.id ?? "-"}${more ? `+${more}` : ""}`,
    );
    expect(tiles).toEqual(shown);
  },
);
