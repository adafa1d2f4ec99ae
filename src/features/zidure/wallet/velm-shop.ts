import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { JsonObject } from "#core/json-object.ts";
import { orNone } from "#core/or-none.ts";
import type { Payment, PayOrder } from "#platform/platform.ts";
import { noAnswer, textFor } from "../service/refusal-texts.ts";

/** How long a payment may take to reach the relay, and how often it is asked. */
const patience = 10 * minute;
const pause = 3000;

const notSoldHere = "Velm are not sold where you are yet";
const refusals = {
  pay_unconfigured: "Payments are not open yet",
  velm_not_offered: notSoldHere,
  velm_inr_only: notSoldHere,
};

/** Buys Velm where the device can take a payment. The relay answers each with a code. */
export class VelmShop extends Family {
  /** Gives what went wrong, if anything did. */
  async buyVelmInApp(velm: number): Promise<string | undefined> {
    const { checkout } = this.app.program.platform;
    if (!checkout) return "In-app payment is not available on this device";
    const answer = await this.app.zidure.access.echoSignApi.velmOrder(velm);
    if (!answer) return "Network error — try again";
    if (answer.error !== undefined)
      return textFor(String(answer.error), refusals) ?? "The order could not be made — try again";
    const order = orNone(() => payOrderOf(answer));
    if (!order) return "The order could not be read — try again";
    const { message, outcome } = await checkout.pay(order).catch((): Payment => ({ outcome: "failed" }));
    if (outcome === "dismissed") return "Nothing was charged";
    if (outcome === "failed") return message || "The payment did not go through";
    return await this.#received(order);
  }

  /** Waits for the code that the payment has bought, and redeems it. */
  async #received({ id }: PayOrder): Promise<string | undefined> {
    const { clock, relay, zidure } = this.app;
    const end = clock.now() + patience;
    while (clock.now() <= end) {
      const status = await relay.payStatus(id);
      const code = asText(status?.code);
      const refusal = code?.startsWith("velm1.") ? await zidure.wallet.redeemTopup(code) : noAnswer;
      // Whoever has a code has paid, and would pay twice if they were told to try again. So without an answer, this goes on.
      if (refusal !== noAnswer) return refusal;
      if (status?.status === "failed") return "The payment did not go through";
      await clock.sleep(pause);
    }
    return 'Still waiting for the payment — try "I have a code" with the code from your receipt page';
  }
}

function payOrderOf(answer: unknown): PayOrder {
  const json = new JsonObject(answer);
  return {
    id: json.text("order_id"),
    amount: json.integer("amount"),
    currency: json.text("currency"),
    keyId: json.text("key_id"),
    display: json.textOrNone("display"),
  };
}
