import 'katex/dist/katex.min.css';
import { adoptMathRules } from '../view/shadow-sheets.ts';

adoptMathRules();
