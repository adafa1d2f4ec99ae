import { TextButton } from "#ui/elements/buttons/buttons.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useAction } from "#ui/use-action.ts";

/** Stands below the picture of a code, for a device without a camera. */
export function CopyCode({ code }: { code: string }) {
  const here = usePlace();
  const copy = useAction(async () => {
    await here.app.program.platform.desk.copy(code);
    showVelmuraSnack(here, "Copied. Paste it on your other device.");
  });
  return <TextButton label="Copy code" icon="contentCopy" onPressed={copy.run} />;
}
