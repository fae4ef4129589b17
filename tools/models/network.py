"""Small ONNX networks written as Python functions.

    network(lambda x: 0.5 * x)                                    halves the sound
    network(lambda x, h: {'y': x + h, 'h_out': h + 1})            the input h comes back as the output h_out
    network(lambda x: x.Abs().ReduceMax(axes=[1]) > 0.5)          every ONNX operator is a method of its first input

The arguments are the network's inputs. The result is its output "y", or a dict of named outputs. In
between stand Python's operators (a comparison gives 1.0 or 0.0), slices (x[:, ::160]), numbers and lists,
and the operators of ONNX by their own names, with their attributes as keywords: x.Reshape([1, -1, 160]),
(x > 0).Where(...), x.Cast(to='int64'), x.Concat(y, axis=1).
"""
import inspect
import itertools
from collections import namedtuple

import numpy as np
import onnx
from onnx import defs, helper, mapping, numpy_helper

# The newest forms that both the installed onnx package and ONNX Runtime understand.
IR_VERSION = 8
OPERATOR_SET = 17

Input = namedtuple('Input', 'dtype shape')
ELEMENT_TYPES = {'tensor(float)': 'float32', 'tensor(int64)': 'int64', 'tensor(bool)': 'bool'}


def int64(*shape):
    """The shape of an integer input: network(lambda x, length: ..., length=int64(1))."""
    return Input('int64', shape)


USUAL_INPUTS = {
    'speaker_embedding': Input('float32', (-1,)),
    'sr': int64(1),
    'input_ids': int64(1, -1),
    'attention_mask': int64(1, -1),
    'token_type_ids': int64(1, -1),
}


def network(function, metadata=None, **shapes):
    """The bytes of the ONNX network that `function` describes.

    An input is float [1, -1], a state float [1, 1], and those in USUAL_INPUTS are what their users feed.
    `shapes` has the others: h=[2, 1, 64], length=int64(1). -1 is a dimension without a fixed size.
    `metadata` holds texts that go into the network itself, such as {'state_init_value': '{"h": [[1]]}'}.
    """
    names = list(inspect.signature(function).parameters)
    unknown = set(shapes) - set(names)
    if unknown:
        raise TypeError(f'no such inputs: {", ".join(sorted(unknown))}')
    kinds = {name: _input_kind(shapes.get(name), name) for name in names}
    inputs = [Value(kinds[name].dtype, name=name) for name in names]
    outputs = function(*inputs)
    if not isinstance(outputs, dict):
        outputs = {'y': outputs}
    for name in names:
        if name not in shapes and name + '_out' in outputs:
            kinds[name] = Input('float32', (1, 1))

    graph = _graph(outputs)
    for name, kind in kinds.items():
        shape = [None if size < 0 else size for size in kind.shape]
        graph.input.append(helper.make_tensor_value_info(name, _element_type(kind.dtype), shape))
    model = helper.make_model(graph, ir_version=IR_VERSION, opset_imports=[helper.make_opsetid('', OPERATOR_SET)])
    helper.set_model_props(model, metadata or {})
    model = onnx.shape_inference.infer_shapes(model, strict_mode=True, data_prop=True)
    _declare_states(model.graph)
    onnx.checker.check_model(model)
    return model.SerializeToString()


def _declare_states(graph):
    """A state comes back in its own size, where the operators don't say otherwise."""
    shapes = {value.name + '_out': value.type.tensor_type.shape for value in graph.input}
    for output in graph.output:
        shape = output.type.tensor_type.shape
        if output.name in shapes and len(shape.dim) == len(shapes[output.name].dim):
            for size, declared in zip(shape.dim, shapes[output.name].dim):
                if not size.dim_value:
                    size.CopyFrom(declared)


def scan(step, states, *sequences):
    """Runs `step` once for every row of the sequences, as a loop inside the network.

    step(state, ..., row, ...) returns the new states, then the results of this row. What comes back is the
    last states, then each result with its rows stacked. `step` sees nothing but its arguments and constants.
    """
    arguments = [Value(value.dtype) for value in (*states, *sequences)]
    results = [as_value(result) for result in step(*arguments)]
    body = _graph({f'{result.name}_{i}': result for i, result in enumerate(results)})
    for argument in arguments:
        body.input.append(helper.make_tensor_value_info(argument.name, _element_type(argument.dtype), None))
    node = Node('Scan', (*states, *sequences), {'body': body, 'num_scan_inputs': len(sequences)})
    return [Value(result.dtype, node) for result in results]


class Node:
    """One use of an operator."""

    def __init__(self, operator, inputs, attributes):
        self.operator, self.inputs, self.attributes = operator, inputs, attributes
        self.outputs = []


class Value:
    """What a node gives, an input (without a node) or a constant."""

    names = (f'v{number}' for number in itertools.count())

    def __init__(self, dtype, node=None, name=None, constant=None):
        self.dtype, self.node, self.constant = dtype, node, constant
        self.name = name or next(self.names)
        if node:
            node.outputs.append(self.name)

    def __getattr__(self, operator):
        if not operator[:1].isupper():
            raise AttributeError(operator)
        return lambda *others, **attributes: _apply(operator, self, *others, **attributes)

    def __getitem__(self, slices):
        slices = slices if isinstance(slices, tuple) else (slices,)
        cuts = [(axis, *_bounds(cut)) for axis, cut in enumerate(slices) if cut != slice(None)]
        axes, starts, ends, steps = zip(*cuts)
        return self.Slice(starts, ends, axes, steps)

    def __add__(self, other): return _apply('Add', self, other)
    def __radd__(self, other): return _apply('Add', other, self)
    def __sub__(self, other): return _apply('Sub', self, other)
    def __rsub__(self, other): return _apply('Sub', other, self)
    def __mul__(self, other): return _apply('Mul', self, other)
    def __rmul__(self, other): return _apply('Mul', other, self)
    def __truediv__(self, other): return _apply('Div', self, other)
    def __rtruediv__(self, other): return _apply('Div', other, self)
    def __neg__(self): return self.Neg()
    def __gt__(self, other): return self.Greater(other).Cast(to=self.dtype)
    def __ge__(self, other): return self.GreaterOrEqual(other).Cast(to=self.dtype)
    def __lt__(self, other): return self.Less(other).Cast(to=self.dtype)
    def __le__(self, other): return self.LessOrEqual(other).Cast(to=self.dtype)


def _input_kind(shape, name):
    if shape is None:
        return USUAL_INPUTS.get(name, Input('float32', (1, -1)))
    return shape if isinstance(shape, Input) else Input('float32', tuple(shape))


def _element_type(dtype):
    return mapping.NP_TYPE_TO_TENSOR_TYPE[np.dtype(dtype)]


def _bounds(cut):
    step = 1 if cut.step is None else cut.step
    return cut.start or 0, np.iinfo(np.int64).max if cut.stop is None else cut.stop, step


def as_value(constant, dtype=None):
    """The constant as a value; numbers without a given type are float32 or int64."""
    if isinstance(constant, Value):
        return constant
    array = np.asarray(constant)
    dtype = dtype or {'f': 'float32', 'i': 'int64'}.get(array.dtype.kind, array.dtype)
    return Value(str(np.dtype(dtype)), constant=array.astype(dtype))


def _apply(operator, *inputs, **attributes):
    """One operator. Constants take the type that the operator wants beside its other inputs."""
    schema = defs.get_schema(operator, OPERATOR_SET)
    known = {constraint.type_param_str: ELEMENT_TYPES.get(constraint.allowed_type_strs[0])
             for constraint in schema.type_constraints if len(constraint.allowed_type_strs) == 1}
    known.update(ELEMENT_TYPES)
    kinds = [schema.inputs[min(i, len(schema.inputs) - 1)].typeStr for i in range(len(inputs))]
    known.update({kind: value.dtype for kind, value in zip(kinds, inputs) if isinstance(value, Value)})
    inputs = [None if value is None else as_value(value, known.get(kind)) for kind, value in zip(kinds, inputs)]
    dtype = known.get(schema.outputs[0].typeStr) or 'float32'
    if 'to' in attributes:
        dtype = str(np.dtype(attributes['to']))
        attributes['to'] = _element_type(dtype)
    return Value(dtype, Node(operator, inputs, attributes))


def _graph(outputs):
    """The nodes that the outputs need, each after those that it needs itself."""
    nodes, constants, done = [], [], set()

    def add(value):
        if value is None or value.name in done:
            return
        done.add(value.name)
        if value.constant is not None:
            constants.append(numpy_helper.from_array(value.constant, value.name))
        elif value.node and value.node not in done:
            done.add(value.node)
            for needed in value.node.inputs:
                add(needed)
            names = [needed.name if needed else '' for needed in value.node.inputs]
            nodes.append(helper.make_node(value.node.operator, names, value.node.outputs, **value.node.attributes))

    values = {name: as_value(value) for name, value in outputs.items()}
    for name, value in values.items():
        add(value)
        nodes.append(helper.make_node('Identity', [value.name], [name]))
    types = [helper.make_tensor_value_info(name, _element_type(value.dtype), None) for name, value in values.items()]
    return helper.make_graph(nodes, 'network', [], types, constants)
