/*
 * Shows an opener for the wallet, which opens from the current place.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { openWallet } from "./open-wallet.ts";

export function TheWallet() {
  const here = usePlace();
  return <Openers of={{ "The wallet": () => openWallet(here) }} />;
}
