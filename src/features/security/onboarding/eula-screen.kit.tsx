/*
 * Adds a kit button that opens the terms as a page and returns its answer.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { EulaScreen } from "./eula-screen.tsx";

export function Terms() {
  const { pages } = usePlace().app;
  return <Openers of={{ "Read the terms again": () => pages.open(EulaScreen, {}).answer }} />;
}
