import { isThisComputer } from "#net/address.ts";
import { useApp } from "#ui/app-scope.tsx";
import type { Slot } from "#ui/language/lang.ts";
import { Text } from "#ui/text/text.tsx";

/** Stands below the words, so that it is written down with them: no other relay knows the account. */
export function YourRelay() {
  const { host, hostname } = new URL(useApp(({ connection }) => connection.relayUrl));
  const name: Slot = isThisComputer(hostname) ? ["the relay on this computer"] : host;
  return (
    <Text as="p" slots={[name]}>
      {"Your relay: {0}"}
    </Text>
  );
}
