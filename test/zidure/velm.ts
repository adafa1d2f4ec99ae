import { RsaBssaBlinding, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { changeFor, denominations, newCoin } from "#records/zidure/velm.ts";
import { setOpened } from "#relay/zidure/openings.ts";
import { onShelf } from "#relay/zidure/staff.ts";
import { walletStaff } from "#relay/zidure/wallet/wallet-staff.ts";
import { sample } from "../samples.ts";

/** Whoever runs a relay needs its folder alone. */
interface OwnedRelay {
  readonly zidure: { readonly folder: string };
}

/** Opens the wallet as whoever runs the relay does, with keys that are there already: making them takes seconds. */
export async function openWallet({ zidure: { folder } }: OwnedRelay): Promise<void> {
  const keys = Buffer.from(sample("coin-keys.pem"))
    .toString()
    .split(/(?<=END PRIVATE KEY-----\n)/);
  await walletStaff.keepKeys(folder, new Map(denominations.map((velm, at) => [velm, keys[at] ?? ""])));
  await onShelf(folder, ({ store }) => setOpened(store, "wallet", true));
}

/** A code for so many Velm. */
export function topUpCode({ zidure }: OwnedRelay, velm: number): Promise<string> {
  return walletStaff.topUp(zidure.folder, `${velm}`);
}

/** Coins of this worth to be signed, and what makes coins of the signatures. */
export function blindCoins(published: Record<string, { n: string; e: number }>, velm: number) {
  const parts = changeFor(velm).map((worth) => {
    const key = readRsaKey(published[`d${worth}`] ?? {});
    if (!key) throw new Error("there is no such key");
    const text = newCoin(worth);
    return { text, worth, ...RsaBssaBlinding.blind(key, text) };
  });
  return {
    blinded: parts.map(({ blindedB64, worth }) => ({ d: worth, b: blindedB64 })),
    signed: (signatures: readonly string[]) =>
      parts.map(({ ctx, text }, at) => ({
        m: b64u(text),
        s: b64u(ctx.finalize(signatures[at] ?? "") ?? new Uint8Array()),
      })),
  };
}
