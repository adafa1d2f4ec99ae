import { expect, test } from "vitest";
import { minutes } from "../../test/clock.ts";
import { friends } from "../../test/friends.ts";

test("what couldn't leave goes later, until it has failed too often for too long", async () => {
  const { a, atA, atB } = await friends();
  const { outbox, outgoing, secureStore } = a.app;
  const { sealFanOut } = outgoing;
  outgoing.sealFanOut = async () => false;
  await outgoing.write(atA, "wait");
  await a.clock.settle();
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  for (let tries = 0; tries < 6; tries++) await outbox.flushOutbox();
  await a.clock.skip(minutes(60) - 1);
  expect(outbox.outboxStuck(message)).toBe(false);
  await a.clock.skip(1);
  expect(outbox.outboxStuck(message)).toBe(true);

  outgoing.sealFanOut = sealFanOut;
  await outbox.flushOutbox();
  expect(message.status).toBe("sending");
  outbox.retryStuck(message);
  await a.clock.settle();
  expect(message.status).toBe("sent");
  expect(atB.messages).toMatchObject([{ text: "wait" }]);
  expect(await secureStore.read("velmura.outbox_fails")).toBeUndefined();
});
