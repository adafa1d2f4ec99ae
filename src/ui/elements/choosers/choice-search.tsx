import { type ComponentProps, useRef } from "react";
import { pressLargeButton } from "../../reach.tsx";
import { VelmuraSearchField } from "../../text/search-field.tsx";
import { useTyping } from "../../text/use-typing.tsx";

interface ChoiceSearchProps
  extends Pick<ComponentProps<typeof VelmuraSearchField>, "hint" | "value" | "onChange"> {
  /** Ticks the first one that was found, if any. */
  pickFirst: (() => void) | undefined;
}

/**
 * The search above a list to choose from. Enter ticks what was found, and is ready for the next name. Without a name, it does
 * what the large button does. One that nobody has stays: else the next Enter would go on without them.
 */
export function ChoiceSearch({ pickFirst, ...search }: ChoiceSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  useTyping(field);

  function enter(text: string): void {
    if (!text.trim()) {
      if (field.current) pressLargeButton(field.current);
    } else if (pickFirst) {
      pickFirst();
      search.onChange("");
    }
  }

  return <VelmuraSearchField ref={field} {...search} onSubmit={enter} />;
}
