/*
 * Checks the topics by way of topicOf: first that their phrases are well formed and that each
 * topic's strongest one leads back to it, then that whole questions reach the expected topic, or
 * none.
 */
import { expect, test } from "vitest";
import { normalise, topicOf } from "../guide.ts";
import { topics } from "./topics.ts";

test("no topic has a phrase that could never match, or loses its strongest one to another topic", () => {
  const faults = topics.flatMap(({ id, phrases }) => {
    const weighted = Object.entries(phrases);
    // A phrase that normalise would alter is odd. The range is negated as a whole so that a weight
    // of NaN is caught too.
    const odd = weighted.filter(
      ([phrase, weight]) => normalise(phrase) !== phrase || !(weight >= 1 && weight <= 10),
    );
    // Several words count double: “use poll” at 7 is worth 14 and beats “poll” at 9.
    const worth = ([phrase, weight]: [string, number]) => (phrase.includes(" ") ? 2 * weight : weight);
    const [strongest = ""] = weighted.sort((a, b) => worth(b) - worth(a))[0] ?? [];
    const hit = topicOf(strongest, topics)?.id;
    return [
      ...odd.map(([phrase]) => `${id}: "${phrase}"`),
      ...(hit === id ? [] : [`${id}: "${strongest}" goes to ${hit}`]),
    ];
  });
  // Comparing the whole list makes one failure name every fault.
  expect(faults).toEqual([]);
});

// Rows with undefined must find no topic: “about” is a phrase of weight 2, yet isn't enough alone.
test.each([
  ["Hi!", "hello"],
  ["How do I see my 12 words?", "phrase"],
  ["How do I add a contact?", "add_contact"],
  ["How do disappearing messages work?", "disappearing"],
  ["What can the relay see?", "what_we_see"],
  ["Is there two-factor?", "two_factor"],
  ["I lost my 12 words", "ways_back"],
  ["Who can see my profile picture?", "avatar_flash_privacy"],
  ["How do I pin a chat?", "pins_archive"],
  ["How do I block screenshots?", "screenshots"],
  ["How do I add someone to a group?", "group_manage"],
  ["Can I send a file to the group?", "media"],
  ["My messages aren’t sending", "msg_stuck"],
  ["tutorials", "videos"],
  ["Someone got into my account", "not_me"],
  ["My ex still knows my PIN", "parted"],
  ["My husband is still logged in on his computer", "parted"],
  ["What is his computer?", undefined],
  ["Who is behind Velmura?", "company"],
  ["How do I remind myself of a message?", "pings"],
  ["Can I use it on two phones?", "linking"],
  ["How do I sync two phones?", "device_sync"],
  ["about", undefined],
  ["¿?", undefined],
])("%j is answered by %s", (question, id) => expect(topicOf(question, topics)?.id).toBe(id));
