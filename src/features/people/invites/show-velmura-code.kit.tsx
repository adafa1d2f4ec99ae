/*
 * Kit entry with a single button that opens the sheet with the account's code.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraCodeSheet } from "./show-velmura-code.tsx";

export function VelmuraCode() {
  const here = usePlace();
  return <Openers of={{ "The account's code": () => showVelmuraCodeSheet(here) }} />;
}
