/** A formula as the file must hold it. Excel reads a newer function without its prefix as an unknown name. */
import { type Token, tokenize } from './tokens'

/**
 * Looked up in capitals and without the bracket. A function missing here is stored as typed,
 * without a prefix.
 */
const NEWER_FUNCTIONS = new Set(
  `ACOT ACOTH ANCHORARRAY ARABIC ARRAYTOTEXT BASE BETA.DIST BETA.INV BINOM.DIST BINOM.DIST.RANGE BINOM.INV
  BITAND BITLSHIFT BITOR BITRSHIFT BITXOR BYCOL BYROW CEILING.MATH CEILING.PRECISE CHISQ.DIST CHISQ.DIST.RT
  CHISQ.INV CHISQ.INV.RT CHISQ.TEST CHOOSECOLS CHOOSEROWS COMBINA CONCAT CONFIDENCE.NORM CONFIDENCE.T COT COTH
  COVARIANCE.P COVARIANCE.S CSC CSCH DAYS DECIMAL DROP ENCODEURL ERF.PRECISE ERFC.PRECISE EXPAND EXPON.DIST
  F.DIST F.DIST.RT F.INV F.INV.RT F.TEST FILTERXML FLOOR.MATH FLOOR.PRECISE FORECAST.ETS FORECAST.ETS.CONFINT
  FORECAST.ETS.SEASONALITY FORECAST.ETS.STAT FORECAST.LINEAR FORMULATEXT GAMMA GAMMA.DIST GAMMA.INV
  GAMMALN.PRECISE GAUSS GROUPBY HSTACK HYPGEOM.DIST IFNA IFS IMAGE IMCOSH IMCOT IMCSC IMCSCH IMSEC IMSECH IMSINH
  IMTAN ISFORMULA ISOMITTED ISOWEEKNUM LAMBDA LET LOGNORM.DIST LOGNORM.INV MAKEARRAY MAP MAXIFS MINIFS MODE.MULT
  MODE.SNGL MUNIT NEGBINOM.DIST NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV NUMBERVALUE PDURATION PERCENTILE.EXC
  PERCENTILE.INC PERCENTOF PERCENTRANK.EXC PERCENTRANK.INC PERMUTATIONA PHI PIVOTBY POISSON.DIST QUARTILE.EXC
  QUARTILE.INC RANDARRAY RANK.AVG RANK.EQ REDUCE REGEXEXTRACT REGEXREPLACE REGEXTEST RRI SCAN SEC SECH SEQUENCE
  SHEET SHEETS SINGLE SKEW.P SORTBY STDEV.P STDEV.S STOCKHISTORY SWITCH T.DIST T.DIST.2T T.DIST.RT T.INV T.INV.2T
  T.TEST TAKE TEXTAFTER TEXTBEFORE TEXTJOIN TEXTSPLIT TOCOL TOROW TRIMRANGE UNICHAR UNICODE UNIQUE VALUETOTEXT
  VAR.P VAR.S VSTACK WEBSERVICE WEIBULL.DIST WRAPCOLS WRAPROWS XLOOKUP XMATCH XOR Z.TEST`.split(
    /\s+/,
  ),
)
/**
 * These take a second prefix, as in _xlfn._xlws.SORT(. SORTBY doesn't, so it stands in the list
 * above.
 */
const WORKSHEET_FUNCTIONS = ['FILTER', 'SORT']
/** A sheet's name that begins like a number, or reads as a cell. */
const NEEDS_QUOTES = /^([\d.].*|[A-Z]{1,3}\d+|(R\d*)?(C\d*)?)!$/i

/** Takes a well-formed formula with its "=". */
export function storedFormula(formula: string): string {
  // The file's form has no "=", so it is dropped here and not put back.
  const tokens = tokenize(formula.slice(1))
  // Collected before the loop, because a parameter and a function of the same name are told apart
  // by this set.
  const parameters = parametersOf(tokens)
  const pieces: string[] = []
  for (const [at, { kind, text }] of tokens.entries()) {
    // The text of a call includes its "(", which has to go before the name is compared. Parameters
    // are tested before functions, so a call of a declared name gets _xlpm. and not _xlfn.
    const name = (kind === 'call' ? text.slice(0, -1) : text).toUpperCase()
    if ((kind === 'name' || kind === 'call') && parameters.has(name)) pieces.push(`_xlpm.${text}`)
    else if (kind === 'call') pieces.push(storedCall(name) ?? text)
    else if (kind === 'table') pieces.push(storedTable(text))
    else if (kind === 'sheet' && NEEDS_QUOTES.test(text)) pieces.push(`'${text.slice(0, -1)}'!`)
    else if (text === '#') {
      // The reference before "#" is already among the pieces and is taken back to be wrapped. S!A1
      // consists of two tokens, a sheet and a cell, so two pieces go; a plain A1 is one. Counting
      // from the end stays right even after an earlier "#" has merged some pieces.
      const anchor = pieces.splice(tokens[at - 2]?.kind === 'sheet' ? -2 : -1)
      pieces.push(`_xlfn.ANCHORARRAY(${anchor.join('')})`)
    } else pieces.push(text)
  }
  return pieces.join('')
}

function storedCall(name: string): string | undefined {
  // The "(" is added again since the result replaces the whole token.
  if (WORKSHEET_FUNCTIONS.includes(name)) return `_xlfn._xlws.${name}(`
  return NEWER_FUNCTIONS.has(name) ? `_xlfn.${name}(` : undefined
}

/** Sales[@Price] is stored as Sales[[#This Row],[Price]]. */
function storedTable(text: string): string {
  return text.replace(/^([^[]*)\[@(.*)\]$/s, (_, table, columns: string) => {
    if (!columns) return `${table}[#This Row]`
    return `${table}[[#This Row],${columns.startsWith('[') ? columns : `[${columns}]`}]`
  })
}

/** The names that LET and LAMBDA declare, in capitals. */
function parametersOf(all: Token[]): Set<string> {
  // Without spaces the token after a name is its comma, even in LET(x ,1,x).
  const tokens = all.filter(({ kind }) => kind !== 'space')
  const names = new Set<string>()
  // A stack of what is open, with the current argument's position. Plain brackets and braces get
  // entries too, so that the commas in LET(x,{1,2},x) between 1 and 2 don't count for LET.
  const open: { call: string; argument: number }[] = []
  for (const [at, { kind, text }] of tokens.entries()) {
    const inner = open.at(-1)
    if (kind === 'call' || text === '(' || text === '{')
      open.push({ call: text.toUpperCase(), argument: 0 })
    else if (text === ')' || text === '}') open.pop()
    else if (text === ',' && inner) inner.argument++
    else if (kind === 'name' && inner && tokens[at + 1]?.text === ',') {
      // In LET(x,rate,y,2,x*y) the names x and y stand at 0 and 2, while rate at 1 is a value. The
      // result at 4 has an even position too, but no comma follows it, so it declares nothing.
      const declares =
        inner.call === 'LAMBDA(' || (inner.call === 'LET(' && inner.argument % 2 === 0)
      if (declares) names.add(text.toUpperCase())
    }
  }
  return names
}
