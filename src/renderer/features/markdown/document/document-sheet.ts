import replyCss from '../view/shadow.css?inline';
import './document.css';

// A document looks like a reply, but has no shadow root to keep the rules in.
const sheet = new CSSStyleSheet();
sheet.replaceSync(`:where(.kestui-markdown) { ${replyCss} }`);
document.adoptedStyleSheets.push(sheet);
