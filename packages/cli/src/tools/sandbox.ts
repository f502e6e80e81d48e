// Whether the sandbox lets a call of a built-in tool through.
import { tmpdir } from "node:os";
import { relative, resolve, sep } from "node:path";
import { isInside, realPath } from "@tolvan-ai/base";
import type { SandboxAction } from "../api/decisions";
import { expandHome, GUARDED_FOLDERS } from "../environment";
import { resolveToolPath, shownPath } from "./files";

interface Sandbox {
  readonly mode: "off" | "read-only" | "workspace-write";
  readonly writableRoots: readonly string[];
}

function writeRefusal(target: string, cwd: string, sandbox: Sandbox): string | undefined {
  if (sandbox.mode === "read-only") return "The sandbox is read-only.";
  const roots = [cwd, tmpdir(), ...sandbox.writableRoots].map((root) => realPath(resolve(cwd, expandHome(root))));
  const guards = roots
    .filter((root) => isInside(root, target))
    .map((root) => relative(root, target).toLowerCase().split(sep))
    .map((parts) => parts.find((part) => GUARDED_FOLDERS.includes(part)));
  if (guards.length === 0) return "The path is outside the folders that the sandbox lets the agent write.";
  return guards.includes(undefined) ? undefined : `The sandbox keeps ${guards[0]} read-only.`;
}

/**
 * What the user must allow without the sandbox before the call may run; absent when it may run as it is.
 * Nothing here can confine a command, so with a sandbox on, none runs unasked.
 */
export function sandboxAction(
  toolName: string,
  args: Readonly<Record<string, unknown>>,
  cwd: string,
  sandbox: Sandbox,
): SandboxAction | undefined {
  if (sandbox.mode === "off") return undefined;
  if (toolName === "bash" || toolName === "powershell") return { kind: "command", command: String(args["command"]) };
  if (toolName !== "write" && toolName !== "edit") return undefined;
  // In "auto" mode nobody has told the user yet where links lead.
  const target = realPath(resolveToolPath(String(args["path"]), cwd));
  const reason = writeRefusal(target, cwd, sandbox);
  return reason === undefined ? undefined : { kind: "write", path: shownPath(target, realPath(cwd)), reason };
}
