/*
 * Checks `threadOf` by drawing its rows as one short string that ends with the count of replies,
 * so that order, depth and count are compared at once.
 */
import { expect, test } from "vitest";
import { threadOf } from "./thread-rows.ts";

const reply = (id: string, parentId?: string, at = 0) => ({ id, parentId, at });

/** Each row as its id behind as many dots as it stands in. */
function drawn(nodes: ReturnType<typeof reply>[], folded: string[] = []): string {
  const { count, rows } = threadOf(nodes, "root", new Set(folded));
  return `${rows.map(({ depth, node }) => ".".repeat(depth) + node.id).join(" ")} = ${count}`;
}

test("replies follow what they answer, the oldest first, and fold away without being forgotten", () => {
  const nodes = [
    reply("root"),
    reply("late", "root", 9),
    reply("early", "root", 1),
    reply("answer", "early", 5),
    reply("elsewhere", "gone"),
  ];
  // `late` is listed before `early`, so only sorting by `at` gives this order. `elsewhere` answers
  // a post that isn't there and is neither drawn nor counted.
  expect(drawn(nodes)).toBe("early .answer late = 3");
  expect(drawn(nodes, ["early"])).toBe("early late = 3");
  expect(drawn(nodes, ["root"])).toBe(" = 3");
  const { root } = threadOf(nodes.slice(1), "root");
  expect(root).toBeUndefined();
});

test("neither a chain of thousands nor posts that answer each other break a thread", () => {
  const chain = Array.from({ length: 20_000 }, (_, at) => reply(`${at}`, at ? `${at - 1}` : "root"));
  const { count, rows } = threadOf([reply("root"), ...chain], "root");
  expect([count, rows.length, rows.at(-1)?.depth]).toEqual([20_000, 20_000, 5]);
  // The root answers b, which closes a circle, and b is there twice. Each id is met once, so a and
  // b remain.
  expect(drawn([reply("root", "b"), reply("a", "root"), reply("b", "a"), reply("b", "a")])).toBe("a .b = 2");
});
