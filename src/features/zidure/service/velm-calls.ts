import { asInteger, asMap, asObject, asText } from "#core/json.ts";
import { type RsaKey, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import { type Answer, asked } from "./asked.ts";

/** What the service says of Velm. */
export interface VelmInfo {
  /** By "d" and the worth of the coins that each signs. */
  readonly keys: ReadonlyMap<string, RsaKey>;
  readonly paidOpen: boolean;
  readonly walletOpen: boolean;
}

const ok = [200, 201];

/** The wallet's calls. They name no account, and each can be made again when its answer got lost. */
export const velmCalls = {
  velmInfo: () =>
    asked("v4", { to: "GET /api/echo_velm/info" }, (answer): VelmInfo => {
      const valves = asObject(answer.valves);
      return {
        keys: asMap(answer.keys, (key) => readRsaKey(asObject(key) ?? {})),
        paidOpen: valves?.paid === true,
        walletOpen: valves?.wallet === true,
      };
    }),

  /** Each of these gives the balance afterwards; nothing when the service doesn't say. */
  velmBalance: (wallet: string) =>
    asked("v4", { to: "POST /api/echo_velm/balance", body: { wallet }, ok }, balanceIn),

  velmTopup: (wallet: string, token: string) =>
    asked("v4", { to: "POST /api/echo_velm/topup", body: { wallet, token }, ok }, balanceIn),

  velmDeposit: (wallet: string, coins: readonly { m: string; s: string }[]) =>
    asked("v4", { to: "POST /api/echo_velm/deposit", body: { wallet, coins }, ok }, balanceIn),

  /** With the blind signatures, in the order of what was asked for. */
  velmWithdraw: (wallet: string, blinded: readonly { d: number; b: string }[]) =>
    asked("v4", { to: "POST /api/echo_velm/withdraw", body: { wallet, blinded }, ok }, (answer) => ({
      balance: balanceIn(answer),
      sigs: Array.isArray(answer.sigs) ? answer.sigs.map(asText) : [],
    })),
};

function balanceIn({ balance }: Answer): number | undefined {
  return Number.isFinite(balance) ? asInteger(balance) : undefined;
}
