import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";

/**
 * For whoever finds another's account where it asks for something or waits. It stands there on each computer, and so doesn't tell
 * whether anybody else has an account.
 */
export function SomebodyElse() {
  const here = usePlace();
  const ask = useAction(async () => {
    const { accounts, lifecycle } = await here.app.program.awake();
    const mayGo =
      !lifecycle.holdsUnkept ||
      (await velmuraConfirm(here, {
        icon: "warning",
        title: "Something here isn’t sent yet",
        body: "It is lost if somebody else goes on here now.",
        confirmLabel: "Go on",
        danger: true,
      }));
    if (mayGo) await accounts.askWhoIsThere();
  });
  return <TextButton label="Somebody else?" onPressed={ask.busy ? undefined : ask.run} />;
}
