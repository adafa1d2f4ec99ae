import { mostCoins } from "#records/zidure/velm.ts";
import { digestOf } from "../../server/digest.ts";
import type { Call, Calls, Fields } from "../../server/requests/calls.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { isKey } from "../ids.ts";
import { isOpened } from "../openings.ts";
import type { Zidure } from "../zidure.ts";

/** Balances of people whom the relay doesn't know. Whoever knows the id of a wallet has it. */
export class Wallets {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "GET /api/echo_velm/info": () => {
      const wallet = this.#isOpen;
      return { keys: wallet ? this.zidure.coins.published : {}, valves: { paid: wallet, wallet } };
    },

    "POST /api/echo_velm/balance": (call) => this.#balanceOf(this.#walletOf(call)),

    "POST /api/echo_velm/topup": (call) => {
      const { store } = this.zidure;
      const wallet = this.#walletOf(call);
      const code = digestOf(call.body.textOrEmpty("token"));
      const found = store.get<{ velm: number; isMine: number | null }>(
        "SELECT velm, wallet = ? AS isMine FROM top_ups WHERE digest = ?",
        wallet,
        code,
      );
      if (!found) throw new Refusal(400, "bad_topup");
      if (found.isMine === 0) throw new Refusal(409, "used");
      // Once more by the same wallet is an answer that got lost.
      if (found.isMine === null) {
        store.run("UPDATE top_ups SET wallet = ? WHERE digest = ?", wallet, code);
        this.#add(wallet, found.velm);
      }
      return this.#balanceOf(wallet);
    },

    "POST /api/echo_velm/withdraw": (call) => {
      const { coins, store } = this.zidure;
      const wallet = this.#walletOf(call);
      const sigs = coins.issue(call, `wallet ${call.body.text("wallet")}`, (velm) => {
        const sql = "UPDATE wallets SET velm = velm - ? WHERE digest = ? AND velm >= ?";
        if (store.run(sql, velm, wallet, velm).changes === 0) throw new Refusal(402, "funds");
      });
      return { sigs, ...this.#balanceOf(wallet) };
    },

    "POST /api/echo_velm/deposit": (call) => {
      const wallet = this.#walletOf(call);
      const velm = this.zidure.coins.take(call.body.objects("coins", mostCoins));
      // Ids cost nothing, so a wallet is only kept once there is something in it.
      if (velm > 0) this.#add(wallet, velm);
      return this.#balanceOf(wallet);
    },

    // No payment provider stands behind this relay, so no order is ever made.
    "POST /api/pay/razorpay/order": unpaid,
    "GET /api/pay/status": unpaid,
  };

  get #isOpen(): boolean {
    return isOpened(this.zidure.store, "wallet");
  }

  /** The digest by which a wallet is kept. */
  #walletOf({ body }: Call): Uint8Array {
    if (!this.#isOpen) throw new Refusal(404, "wallet_closed");
    const id = body.text("wallet");
    if (!isKey(id)) throw new Refusal(400, "bad_request", { field: "wallet" });
    return digestOf(id);
  }

  #balanceOf(wallet: Uint8Array): Fields {
    const sql = "SELECT velm FROM wallets WHERE digest = ?";
    return { balance: this.zidure.store.get<{ velm: number }>(sql, wallet)?.velm ?? 0 };
  }

  #add(wallet: Uint8Array, velm: number): void {
    this.zidure.store.run(
      "INSERT INTO wallets (digest, velm) VALUES (?, ?) ON CONFLICT DO UPDATE SET velm = velm + excluded.velm",
      wallet,
      velm,
    );
  }
}

function unpaid(): never {
  throw new Refusal(503, "pay_unconfigured");
}
