import { asText, readInteger } from "#core/json.ts";
import { pathOf } from "../address.ts";
import { ask, call, ifThere, type Operation, resultOf } from "./call.ts";
import { faulty, on, refused } from "./refusals.ts";
import { ProvisionTaken } from "./relay-errors.ts";

/** What two devices leave for each other while one links the other. Only they can open it. */
export const linkingCalls = {
  putLinkOffer: (linkId: string, offer: string) =>
    call({
      to: pathOf`POST /api/provision/${linkId}/offer`,
      body: { offer },
      limit: 8000,
      errors: [on(409, ProvisionTaken), refused("offer")],
    }),

  /** Nothing until the new device has left one. */
  takeLinkOffer: (linkId: string) =>
    call({
      to: pathOf`GET /api/provision/${linkId}/offer`,
      limit: 8000,
      ...ifThere(({ fields }) => asText(fields.get("offer"))),
      errors: [refused("offer")],
    }),

  putProvision,

  /** Nothing until the account's device has left one. */
  takeProvision: (linkId: string) =>
    call({
      to: pathOf`GET /api/provision/${linkId}`,
      limit: 8000,
      ...ifThere(({ fields }) => fields.textOrNone("blob")),
      errors: [faulty("provision")],
    }),
};

/** Waits and tries again, at most twice, when the relay is asked too often. */
function putProvision(linkId: string, blob: string): Operation<void> {
  const question = {
    to: "POST /api/provision",
    as: "account",
    body: { rid: linkId, blob },
    limit: 8000,
  } as const;
  return async (relay) => {
    let reply = await ask(relay, question);
    for (let count = 0; reply.status === 429 && count < 2; count++) {
      const seconds = readInteger(reply.headers["retry-after"]?.trim()) ?? 5;
      await relay.clock.sleep(Math.min(Math.max(seconds, 2), 25) * 1000);
      reply = await ask(relay, question);
    }
    return resultOf(reply, { errors: [on(409, ProvisionTaken), faulty("provision")] });
  };
}
