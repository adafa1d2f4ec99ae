import { expect } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";

/** The file of an address book with these names and numbers. */
export function vCards(people: Record<string, string>): Buffer {
  const cards = Object.entries(people).map(
    ([name, number]) => `BEGIN:VCARD\nFN:${name}\nTEL:${number}\nEND:VCARD\n`,
  );
  return Buffer.from(cards.join(""));
}

export async function giveBook({ discovery }: AppState, people: Record<string, string>): Promise<void> {
  const bytes = utf8(vCards(people).toString());
  expect(await discovery.book.take({ size: bytes.length, read: async () => bytes })).toBeUndefined();
}

export async function makeFindable({ discovery }: AppState, number: string, second?: string): Promise<void> {
  expect(await discovery.findable.setDiscoveryNumbers([number, second])).toBeUndefined();
}

/** Looks for the people of the address book, and greets the first. Gives what went wrong. */
export async function greetFirst({ discovery }: AppState): Promise<string | undefined> {
  const [person] = (await discovery.lookup.findPeopleIKnow()).people;
  return person ? discovery.knocks.sayHelloTo(person) : "nobody was found";
}
