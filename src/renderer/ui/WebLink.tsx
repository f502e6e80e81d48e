import type { ComponentProps } from "react";
import { isEnter } from "../keys";

const MIDDLE_BUTTON = 1;

/** Opens the address in the system's browser. With an `href`, the engine would show it in a bubble of its own. */
export function WebLink({ address, ...rest }: ComponentProps<"span"> & { readonly address: string }) {
  const open = () => void window.open(address);
  return (
    // biome-ignore lint/a11y/useSemanticElements: see above
    <span
      role="link"
      tabIndex={0}
      onClick={open}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && open()}
      onKeyDown={(event) => isEnter(event) && open()}
      {...rest}
    />
  );
}
