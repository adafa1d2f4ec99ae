import { expect, test } from "vitest";
import { seconds } from "../../test/clock.ts";
import { type Phone, phones } from "../../test/phone.ts";

function textsWith({ app }: Phone, peer: Phone): string[] {
  const chat = app.conversations.byAccount(peer.app.relayAccountId ?? "");
  return (chat?.messages ?? [])
    .filter(({ system }) => !system)
    .map(({ mine, text }) => `${mine ? "me" : "them"}: ${text}`);
}

test("whoever writes, all devices of both sides show the same chat once", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await a.another();
  await a.clock.settle();
  const write = async (from: Phone, to: Phone, text: string) => {
    const chat = from.app.incoming.connectedConversationFor(to.app.relayAccountId ?? "");
    from.app.outgoing.sendMessage(chat, text);
    await a.clock.skip(seconds(1));
  };
  await write(a, b, "from the phone");
  await write(tablet, b, "from the tablet");
  await write(b, a, "from the friend");
  expect(textsWith(b, a)).toEqual(["them: from the phone", "them: from the tablet", "me: from the friend"]);
  const own = ["me: from the phone", "me: from the tablet", "them: from the friend"];
  expect([textsWith(a, b), textsWith(tablet, b)]).toEqual([own, own]);
});
