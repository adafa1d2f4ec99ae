/*
 * Checks with a table when isOnlyLink hides the text beside a link card: the text must lead to the
 * same post or profile as the card, with no other words.
 */
import { expect, test } from "vitest";
import { newMessage } from "#records/message.ts";
import { isOnlyLink } from "./only-link.ts";

const post = "https://v.example/p?e=eeeeeeeeeeeeeeee&p=pppppppppppppppp";
const profile = "https://v.example/p?h=anna";

// Added parameters such as `&k=v` change nothing, and outer spaces are trimmed. The last row has
// equal addresses, but neither a post nor a profile, so its text stays.
test.each([
  [post, ` ${post}&k=v\n`, true],
  [post, `${post}\nLook`, false],
  [post, `${post}&k=v Look`, false],
  [post, post.replace("pppp", "qqqq"), false],
  [profile, `${profile}&a=paw:0`, true],
  [profile, `${profile}&a=paw:0 Look`, false],
  [profile, "https://v.example/p?h=bea", false],
  ["https://a.example/", "https://a.example/", false],
])("beside the card of %s, the text %j is hidden: %s", (url, text, hidden) => {
  const linkPreview = { url, host: "", title: "", description: "" };
  expect(isOnlyLink(newMessage("m", false, text, 0, { linkPreview }), "v.example")).toBe(hidden);
});
