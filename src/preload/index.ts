// The bridge script: the shell runs it in every app page before the page's own code.
import type { ShellPort } from "desktop-shell";
import { createBridge } from "./bridge";

declare const shellPort: ShellPort;

shellPort.expose("tolvan", createBridge(shellPort));
