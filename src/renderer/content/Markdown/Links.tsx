// What a reply can lead to: a web page in the user's browser, or a file of the session. Nothing else is a link.
import { createContext, type ReactNode, use } from "react";
import { type FileTarget, fileReference } from "../../../shared/files";
import { WebLink } from "../../ui";
import { FileLinks } from "../file-links";
import { longText } from "../long-text";

const InsideLink = createContext(false);

export function Link({ address, text, children }: { address: string; text: string; children?: ReactNode }) {
  const inSession = use(FileLinks) !== null;
  if (use(InsideLink)) return children || text;
  const web = /^https?:\/\//i.test(address) ? URL.parse(address) : null;
  if (web) {
    // The tooltip tells where the link really goes, whatever its words say.
    return (
      <WebLink className="link" address={web.href} data-tip={web.href}>
        <InsideLink value>{children || text}</InsideLink>
      </WebLink>
    );
  }
  const file = inSession ? fileReference(address, "link") : null;
  return file ? <FileButton file={file}>{text}</FileButton> : children || text;
}

export function InlineCode({ text }: { text: string }) {
  const file = use(FileLinks) && !use(InsideLink) ? fileReference(text, "code") : null;
  const code = <code>{longText(text)}</code>;
  return file ? <FileButton file={file}>{code}</FileButton> : code;
}

function FileButton({ file, children }: { file: FileTarget; children: ReactNode }) {
  const open = use(FileLinks);
  return (
    <button type="button" className="markdown-file link" data-tip={file.path} onClick={() => open?.(file)}>
      {children}
    </button>
  );
}
